// Carries calls, replies and reference counts between processes.
#include "standin/connection.h"
#include "standin/process.h"

#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

namespace {

// 64 MiB, checked before the buffer is allocated.
constexpr uint32_t MaximumLength = 1 << 26;  // a message that claims more would only take our memory

// Abstract, so that it leaves no file behind.
struct Name {
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    socklen_t length;

    explicit Name(uint64_t process) {
        // The first byte of the path stays zero, which makes the name abstract. Every byte within
        // the length then counts, so the length must be exact: process 0x1f gives "standin-1f", 10
        // characters after that zero.
        int written = snprintf(address.sun_path + 1, sizeof address.sun_path - 1, "standin-%" PRIx64, process);
        length = offsetof(sockaddr_un, sun_path) + 1 + written;
    }
    const sockaddr* Address() const { return reinterpret_cast<const sockaddr*>(&address); }
};

const uid_t owner = geteuid();

// An abstract name has no permissions: anybody may connect to it, or take it once its process has ended.
bool LeadsToOwner(int socket) {
    ucred peer;
    socklen_t size = sizeof peer;
    return getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == owner;
}

}  // namespace

Connection::~Connection() { close(socket); }

void Connection::Start() {
    // The thread shares ownership, so the socket stays open until reading has ended and Break is
    // through. Start therefore needs a connection that a shared_ptr owns.
    std::thread([self = shared_from_this()] {
        for (Message message; self->ReceiveMessage(&message);) self->Handle(message);
        self->Break();
    }).detach();
}

// A failure to send is for the reading thread to notice.
void Connection::Send(const Message& message) {
    // Keeps a header and its bytes together when several threads send. It is not `mutex`, so a
    // send that blocks does not keep others from the lists of calls.
    std::lock_guard lock(sending);
    const Header& header = message;
    // Shutting down, unlike closing, keeps the descriptor valid while it wakes the reading thread,
    // whose receive fails and leads to Break.
    if (!SendAll(&header, sizeof header) || !SendAll(message.bytes, message.length)) shutdown(socket, SHUT_RDWR);
}

void Connection::SendCall(Message message, PendingCall* call) {
    std::unique_lock lock(mutex);
    // Checked under the same lock that adds the call: either Break finds the call in `calls`, or
    // this sees the flag. No call is left waiting in between.
    if (isBroken) {
        lock.unlock();
        return call->Finish(ReplyWith(RPC_SERVER_UNAVAILABLE));
    }
    message.call = ++lastCall;
    // Entered before sending, because the reply may arrive before Send returns. From then on
    // `call` may be gone and must not be touched here.
    calls[message.call] = call;
    lock.unlock();
    Send(message);
}

bool Connection::IsBroken() {
    std::lock_guard lock(mutex);
    return isBroken;
}

bool Connection::SendAll(const void* bytes, size_t length) {
    auto rest = static_cast<const uint8_t*>(bytes);
    while (length > 0) {
        // May take only a part: of 100 bytes 60 go, and the next round sends 40. Without
        // MSG_NOSIGNAL a closed peer would raise SIGPIPE, which ends the process by default.
        ssize_t sent = send(socket, rest, length, MSG_NOSIGNAL);
        if (sent <= 0) return false;
        rest += sent;
        length -= sent;
    }
    return true;
}

bool Connection::Receive(void* bytes, size_t length) {
    return recv(socket, bytes, length, MSG_WAITALL) == ssize_t(length);
}

bool Connection::ReceiveMessage(Message* message) {
    Header& header = *message;
    // The reading loop reuses one Message, whose former bytes already have another owner. Left in
    // place, they would be freed twice after a message without bytes.
    message->bytes = nullptr;
    if (!Receive(&header, sizeof header)) return false;
    if (header.length == 0) return true;
    if (header.length > MaximumLength) return false;
    message->bytes = NewBuffer(header.length);
    if (message->bytes && Receive(message->bytes, header.length)) return true;
    FreeBuffer(message->bytes);
    return false;
}

void Connection::Handle(const Message& message) {
    switch (message.kind) {
        case Kind::Call:
            // The reply function owns the call's bytes and frees them when the reply is there,
            // hence the return past the FreeBuffer below. FinishCall likewise takes over those of
            // a reply.
            return Deliver(message, [self = shared_from_this(), message](const Message& reply) {
                FreeBuffer(message.bytes);
                self->SendReply(message.call, reply);
            });
        case Kind::Reply: return FinishCall(message);
        case Kind::ReplyRead: ReleaseReply(message.call); break;
        case Kind::Hold: Hold(message); break;
        case Kind::Release: Release(message); break;
    }
    FreeBuffer(message.bytes);
}

void Connection::Hold(const Message& message) {
    Export object = HoldExport(message.object);
    // One entry for each Hold, so an object held twice needs two releases.
    if (object) held.emplace(message.object, object);
    SendReply(message.call, ReplyWith(object ? S_OK : RPC_E_DISCONNECTED));
}

void Connection::Release(const Message& message) {
    // Removes a single entry; a Release without a matching Hold does nothing.
    if (auto reference = held.extract(message.object)) ReleaseExport(reference.mapped());
}

// The references in a reply are held until the other process has read it.
void Connection::SendReply(uint32_t call, Message reply) {
    reply.call = call;
    // Taken off the buffer, or FreeBuffer below would release the references before the other
    // process has read them.
    std::vector<Task> releases = TakeTasks(reply.bytes);
    reply.hasReferences = !releases.empty();
    std::unique_lock lock(mutex);
    // Stored before sending, so that ReplyRead finds them. On a broken connection they stay in
    // `releases` and run below, as no ReplyRead will come.
    if (!isBroken && reply.hasReferences) unread[call].swap(releases);
    lock.unlock();
    Send(reply);
    for (const Task& release : releases) release();
    FreeBuffer(reply.bytes);
}

void Connection::ReleaseReply(uint32_t call) {
    std::unique_lock lock(mutex);
    // Taking the entry out under the lock lets either this or Break run its tasks, not both. They
    // run after unlocking.
    auto reply = unread.extract(call);
    lock.unlock();
    if (!reply) return;
    for (const Task& release : reply.mapped()) release();
}

void Connection::FinishCall(const Message& reply) {
    std::unique_lock lock(mutex);
    auto call = calls.extract(reply.call);
    lock.unlock();
    if (!call) return FreeBuffer(reply.bytes);
    if (reply.hasReferences) {
        Message read{{.kind = Kind::ReplyRead, .call = reply.call}};
        // Tells the other side that its references may go, but only when the reader frees the
        // reply. It is set up before Finish, after which the waiting thread has the buffer.
        DoWhenFreed(reply.bytes, [self = shared_from_this(), read] { self->Send(read); });
    }
    call.mapped()->Finish(reply);
}

void Connection::Break() {
    std::unique_lock lock(mutex);
    // Set together with emptying the lists: later calls fail at once in SendCall, and later
    // replies release their own references.
    isBroken = true;
    auto lostCalls = std::exchange(calls, {});
    auto lostReplies = std::exchange(unread, {});
    lock.unlock();
    // Unlike RPC_SERVER_UNAVAILABLE for calls that were not sent, this leaves open whether the
    // call was carried out.
    for (auto [number, call] : lostCalls) call->Finish(ReplyWith(RPC_E_DISCONNECTED));
    for (const auto& [number, releases] : lostReplies) {
        for (const Task& release : releases) release();
    }
    for (const auto& [number, object] : std::exchange(held, {})) ReleaseExport(object);
}

void AcceptConnections() {
    static std::once_flag started;
    // Callers that come meanwhile wait here until the socket listens, so none passes on an object
    // too early.
    std::call_once(started, [] {
        int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        Name name(ThisProcess());
        if (bind(listener, name.Address(), name.length) != 0 || listen(listener, SOMAXCONN) != 0) {
            perror("cannot listen for calls from other processes");
            abort();
        }
        std::thread([listener] {
            for (int socket; (socket = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
                auto connection = std::make_shared<Connection>(socket);
                // A connection that is not started loses its last owner at the end of the round,
                // which closes the socket.
                if (LeadsToOwner(socket)) connection->Start();
            }
        }).detach();
    });
}

std::shared_ptr<Connection> ConnectTo(uint64_t process) {
    int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // Owns the socket from here on, so that returning null closes it too.
    auto connection = std::make_shared<Connection>(socket);
    Name name(process);
    if (connect(socket, name.Address(), name.length) != 0 || !LeadsToOwner(socket)) return nullptr;
    connection->Start();
    return connection;
}
