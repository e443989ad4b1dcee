// Objects of this process that other threads and processes call, and how a call reaches them.
#pragma once
#include "standin/apartment.h"
#include "standin/runtime.h"

#include <utility>
#include <vector>

enum class Kind : uint32_t {
    Call,       // of an operation; number 0, QueryInterface, only asks whether the object has the interface
    Reply,      // to Call and Hold
    ReplyRead,  // the references in a reply are no longer needed
    Hold,       // adds a reference to an object
    Release,
};

// What travels between apartments, and between processes with its bytes behind it.
struct Header {
    Kind kind = {};
    uint32_t call = 0;
    uint64_t object = 0;
    IID iid = {};
    uint32_t operation = 0;
    HRESULT status = S_OK;
    uint32_t hasReferences = 0;
    uint32_t representation = 0;
    uint32_t length = 0;
};

struct Message : Header {
    uint8_t* bytes = nullptr;
};

inline Message ReplyWith(HRESULT status) { return {{.kind = Kind::Reply, .status = status}}; }

struct ExportedObject {
    const uint64_t number;
    const std::shared_ptr<Apartment> home;
    int references;      // of messages, proxies and other processes
    IUnknown* identity;  // null once disconnected. The home thread writes it under the lock that others read it under.
    std::vector<std::pair<IID, IRpcStubBuffer*>> stubs = {};  // touched on the home thread only
};
using Export = std::shared_ptr<ExportedObject>;

// Both return an export with a reference for the caller. The first takes over the caller's reference to the object.
Export ExportObject(IUnknown* identity);
Export HoldExport(uint64_t number);  // null when there is no such object
void ReleaseExport(const Export&);

void DisconnectObjects();  // those of this thread, from all that refer to them

// Has the object's own thread serve a call, whose bytes stay the caller's. The answer comes on that thread.
void Deliver(const Message& call, std::function<void(const Message& reply)> answer);
