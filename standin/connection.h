// Connections to other processes: a local socket each, and a thread that reads what arrives.
#pragma once
#include "standin/exports.h"

#include <map>

// A call that its thread waits for.
struct PendingCall {
    std::shared_ptr<Apartment> caller = ThisApartment();
    bool isFinished = false;
    Message reply;

    // The call is gone as soon as its thread sees that it is finished.
    void Finish(const Message& answer) {
        reply = answer;
        std::shared_ptr<Apartment>(caller)->Set(isFinished);
    }
};

// Whoever connects sends calls, the other side replies. What arrives is not trusted.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    explicit Connection(int socket) : socket(socket) {}
    ~Connection();
    void Start();

    void Send(const Message&);
    void SendCall(Message, PendingCall*);
    bool IsBroken();

private:
    bool SendAll(const void* bytes, size_t length);
    bool Receive(void* bytes, size_t length);
    bool ReceiveMessage(Message*);
    void Handle(const Message&);
    void SendReply(uint32_t call, Message);
    void ReleaseReply(uint32_t call);
    void FinishCall(const Message& reply);
    void Hold(const Message&);
    void Release(const Message&);
    void Break();

    const int socket;
    std::mutex sending;
    std::multimap<uint64_t, Export> held;  // by the other process. Only the reading thread uses it.

    std::mutex mutex;  // guards what follows
    bool isBroken = false;
    uint32_t lastCall = 0;
    std::map<uint32_t, PendingCall*> calls;
    std::map<uint32_t, std::vector<Task>> unread;  // what to release when the other process has read a reply
};

// Called before another process can learn of an object of this one. Only the same user is served.
void AcceptConnections();

std::shared_ptr<Connection> ConnectTo(uint64_t process);  // null when it does not listen
