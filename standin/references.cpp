// References to objects: written when a pointer leaves its thread, and read as the object's proxy or the object itself.
#include "standin/references.h"
#include "standin/connection.h"
#include "standin/counts.h"
#include "standin/modules.h"
#include "standin/process.h"

#include <map>
#include <utility>

namespace {

// Where an object is, the same in every process.
struct Address {
    // The number of the object's export, which has a meaning just together with the process below.
    uint64_t object;
    uint64_t process;

    bool operator==(const Address&) const = default;
};
// The address is copied into a message as raw bytes: two 64-bit numbers fill 16 of the 32, and
// WriteReference zeroes the rest.
static_assert(sizeof(Address) <= ReferenceSize);

// Finding a factory is the test, so it is released at once. IUnknown needs none, because
// ObjectProxy answers for it itself.
bool IsServed(const IID& iid) {
    if (iid == IID_IUnknown) return true;
    IPSFactoryBuffer* factory;
    if (FindFactory(iid, &factory) < 0) return false;
    factory->Release();
    return true;
}

struct ObjectProxy;

// Carries the calls of the interface proxies to the ObjectProxy that contains it, and so lives
// exactly as long as that.
struct ProxyChannel final : BufferChannel {
    ObjectProxy& object;

    explicit ProxyChannel(ObjectProxy& object) : object(object) {}
    HRESULT __stdcall SendReceive(RPC_MESSAGE*, uint32_t* status) override;
};

std::mutex proxiesMutex;  // for the list, and for the reference counts and interfaces of what it lists
std::vector<ObjectProxy*>& proxies = *new std::vector<ObjectProxy*>;  // for threads that outlive main()

// The one proxy that this process has of an object, behind all its interface proxies.
struct ObjectProxy final : Unknown {
    const Address address;
    const Export object;                           // when it lives in this process
    const std::shared_ptr<Connection> connection;  // when it lives in another
    ProxyChannel channel{*this};
    // The first reference belongs to whoever creates the proxy. Interface pointers are counted
    // here too.
    int references = 1;
    struct Interface {
        IID iid;
        IRpcProxyBuffer* proxy;
        void* pointer;
    };
    std::vector<Interface> interfaces;

    ObjectProxy(const Address& address, Export object, std::shared_ptr<Connection> connection)
        : address(address), object(std::move(object)), connection(std::move(connection)) {}

    // Goes from cheap to costly: interfaces already made, then whether this process could make a
    // proxy at all, and then a call that asks the object's side. A negative status from there is
    // returned and no interface proxy is made.
    HRESULT __stdcall QueryInterface(const IID& iid, void** pointer) override {
        if (FindInterface(iid, pointer)) return S_OK;
        if (!IsServed(iid)) return E_NOINTERFACE;
        Message answer = Call({{.kind = Kind::Call, .iid = iid}});
        FreeBuffer(answer.bytes);
        return answer.status < 0 ? answer.status : GetInterface(iid, pointer);
    }

    uint32_t __stdcall AddRef() override {
        std::lock_guard lock(proxiesMutex);
        return ++references;
    }

    uint32_t __stdcall Release() override {
        std::unique_lock lock(proxiesMutex);
        if (--references > 0) return references;
        // Leaves the list under the same lock that saw the count reach zero, so FindProxy cannot
        // hand out a proxy that is about to be deleted.
        std::erase(proxies, this);
        // The mutex is not recursive, and the releases below may lead back into code that locks
        // it.
        lock.unlock();
        for (const Interface& known : interfaces) {
            known.proxy->Disconnect();
            known.proxy->Release();
        }
        // GetProxy sets either the export or the connection, so the hold that it took is given
        // back here in one of two ways: directly, or by a message to the object's process.
        if (object) ReleaseExport(object);
        if (connection) connection->Send({{.kind = Kind::Release, .object = address.object}});
        delete this;
        return 0;
    }

    bool FindInterface(const IID& iid, void** pointer) {
        std::lock_guard lock(proxiesMutex);
        *pointer = iid == IID_IUnknown ? this : nullptr;
        for (const Interface& known : interfaces) {
            if (known.iid == iid) *pointer = known.pointer;
        }
        // The caller's reference is taken before the lock is dropped, so the proxy cannot vanish
        // between finding and counting.
        if (*pointer) references++;
        return *pointer;
    }

    // For an interface that the object is known to have.
    HRESULT GetInterface(const IID& iid, void** pointer) {
        if (FindInterface(iid, pointer)) return S_OK;
        IPSFactoryBuffer* factory;
        HRESULT result = FindFactory(iid, &factory);
        if (result < 0) return result;
        Interface made{iid, nullptr, nullptr};
        // No reference is added here for the caller: by the rules of COM aggregation, the pointer
        // that comes back already holds one on the outer object, which is this proxy.
        result = factory->CreateProxy(*this, iid, &made.proxy, &made.pointer);
        factory->Release();
        if (result < 0) return result;
        // Comes before the entry is listed, because from then on other threads can find the
        // pointer and call through it.
        made.proxy->Connect(&channel);
        *pointer = made.pointer;
        std::lock_guard lock(proxiesMutex);
        interfaces.push_back(made);
        return S_OK;
    }

    // Serves calls to this thread's objects while it waits for the reply.
    Message Call(Message message) {
        message.object = address.object;
        // Lives on this stack while the reply is written into it, so this method must not return
        // before the call is finished.
        PendingCall call;
        if (connection) {
            connection->SendCall(message, &call);
        } else {
            Deliver(message, [&](const Message& reply) { call.Finish(reply); });
        }
        // If the object calls back into this thread, that call has to be served here, or each side
        // would wait for the other.
        call.caller->ServeUntil(call.isFinished);
        return call.reply;
    }
};

HRESULT __stdcall ProxyChannel::SendReceive(RPC_MESSAGE* message, uint32_t*) {
    Message reply = object.Call({{.kind = Kind::Call,
                                  .iid = *static_cast<IID*>(message->RpcInterfaceInformation),
                                  .operation = message->ProcNum,
                                  .representation = message->DataRepresentation,
                                  .length = message->BufferLength},
                                 message->Buffer});
    ::FreeBuffer(message->Buffer);
    // The request's buffer has been freed by now, after the reply arrived, so references written
    // into it were held during the whole call. The caller gets the reply's buffer in its place,
    // also when the status is a failure.
    message->Buffer = reply.bytes;
    message->BufferLength = reply.length;
    message->DataRepresentation = reply.representation;
    return reply.status;
}

// ---- Writing

bool FindAddress(IUnknown* identity, Address* address) {
    // Passing on a proxy writes the original object's address. When this process hands a third one
    // a proxy for an object in a second, the third connects to the second directly.
    std::lock_guard lock(proxiesMutex);
    for (ObjectProxy* proxy : proxies) {
        if (*proxy != identity) continue;
        *address = proxy->address;
        return true;
    }
    return false;
}

// ---- Reading

// A pointer that comes home becomes the object's own again.
IUnknown* FindOwnObject(const Address& address) {
    Export object = address.process == ThisProcess() ? HoldExport(address.object) : nullptr;
    if (!object) return nullptr;
    // An object of another thread is not returned as it is, even in this process: null sends the
    // reader on to a proxy.
    IUnknown* identity = object->home == ThisApartment() ? object->identity : nullptr;
    // Comes before the export is released, whose hold may be the last one on the object.
    if (identity) AddRef(identity);
    ReleaseExport(object);
    return identity;
}

ObjectProxy* FindProxy(const Address& address) {
    std::lock_guard lock(proxiesMutex);
    for (ObjectProxy* proxy : proxies) {
        if (proxy->address != address) continue;
        proxy->references++;
        return proxy;
    }
    return nullptr;
}

// Returns with a reference to the object, which is the new proxy's.
HRESULT HoldRemoteObject(const Address& address, std::shared_ptr<Connection>* connection) {
    // Has no lock of its own: GetProxy calls this while it holds its mutex.
    static std::map<uint64_t, std::shared_ptr<Connection>> connections;
    std::shared_ptr<Connection>& known = connections[address.process];
    // A broken connection is replaced at the next use, while older proxies keep theirs through
    // their shared pointers.
    if (!known || known->IsBroken()) known = ConnectTo(address.process);
    if (!known) return RPC_SERVER_UNAVAILABLE;
    AcceptConnections();
    PendingCall hold;
    known->SendCall({{.kind = Kind::Hold, .object = address.object}}, &hold);
    hold.caller->WaitFor(hold.isFinished);
    FreeBuffer(hold.reply.bytes);
    *connection = known;
    return hold.reply.status;
}

HRESULT GetProxy(const Address& address, ObjectProxy** proxy) {
    static std::mutex making;  // so that no object gets two
    // Held from the search until the new proxy is listed, so that two threads reading the same
    // reference end up with one proxy. It is taken before proxiesMutex, and that order must stay.
    std::lock_guard lock(making);
    *proxy = FindProxy(address);
    if (*proxy) return S_OK;

    Export object;
    std::shared_ptr<Connection> connection;
    if (address.process == ThisProcess()) {
        object = HoldExport(address.object);
        if (!object) return RPC_E_DISCONNECTED;
    } else {
        HRESULT result = HoldRemoteObject(address, &connection);
        if (result < 0) return result;
    }
    *proxy = new ObjectProxy(address, object, connection);
    std::lock_guard listLock(proxiesMutex);
    proxies.push_back(*proxy);
    return S_OK;
}

}  // namespace

HRESULT WriteReference(const uint8_t* buffer, uint8_t* place, const IID& iid, IUnknown* object) {
    // Tested before anything is held, so this failure leaves nothing to undo.
    if (!IsServed(iid)) return REGDB_E_IIDNOTREG;
    void* pointer;
    // Objects are compared and exported by their IUnknown, since COM guarantees the same pointer
    // just for that interface.
    HRESULT result = QueryInterface(object, IID_IUnknown, &pointer);
    if (result < 0) return result;
    auto identity = static_cast<IUnknown*>(pointer);

    Address address;
    // For a proxy, its own reference keeps the remote object held. For any other object this is
    // replaced below, and the export is released instead.
    Task release = [identity] { Release(identity); };
    if (!FindAddress(identity, &address)) {
        Export exported = ExportObject(identity);
        address = {exported->number, ThisProcess()};
        release = [exported] { ReleaseExport(exported); };
    }
    memset(place, 0, ReferenceSize);
    memcpy(place, &address, sizeof address);
    counts.references++;
    DoWhenFreed(buffer, [release] {
        counts.references--;
        release();
    });
    return S_OK;
}

HRESULT ReadReference(const uint8_t* place, const IID& iid, void** pointer) {
    *pointer = nullptr;
    Address address;
    memcpy(&address, place, sizeof address);
    if (IUnknown* own = FindOwnObject(address)) {
        HRESULT result = QueryInterface(own, iid, pointer);
        // The pointer from QueryInterface has its own reference, so the one from FindOwnObject
        // goes back whether or not the query succeeded.
        Release(own);
        return result;
    }
    ObjectProxy* proxy;
    HRESULT result = GetProxy(address, &proxy);
    if (result < 0) return result;
    result = proxy->GetInterface(iid, pointer);
    // Gives back the reference from GetProxy. On success the interface pointer keeps the proxy
    // alive; on failure a proxy made just for this read is deleted and its hold on the object
    // ends.
    proxy->Release();
    return result;
}
