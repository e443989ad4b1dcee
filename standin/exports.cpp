// Keeps the objects that others refer to, with their stubs, and serves calls to them.
#include "standin/exports.h"
#include "standin/modules.h"

namespace {

std::mutex exportsMutex;  // for the list, reference counts and identities. No object is called under it.
std::vector<Export>& exports = *new std::vector<Export>;  // for threads that outlive main()

void Disconnect(ExportedObject& object) {
    if (object.home->IsClosed()) return;
    for (auto [iid, stub] : std::exchange(object.stubs, {})) {
        stub->Disconnect();
        stub->Release();
    }
    std::unique_lock lock(exportsMutex);
    IUnknown* identity = std::exchange(object.identity, nullptr);
    lock.unlock();
    if (identity) Release(identity);
}

HRESULT FindStub(ExportedObject& object, const IID& iid, IRpcStubBuffer** stub) {
    for (auto& [servedIid, servedStub] : object.stubs) {
        if (servedIid != iid) continue;
        *stub = servedStub;
        return S_OK;
    }
    IPSFactoryBuffer* factory;
    HRESULT result = FindFactory(iid, &factory);
    if (result < 0) return result;
    result = factory->CreateStub(iid, object.identity, stub);
    factory->Release();
    if (result >= 0) object.stubs.emplace_back(iid, *stub);
    return result;
}

Message Serve(ExportedObject& object, const Message& call) {
    if (object.home->IsClosed() || !object.identity) return ReplyWith(RPC_E_DISCONNECTED);
    static BufferChannel channel;
    RPC_MESSAGE message = {};
    message.DataRepresentation = call.representation;
    message.Buffer = call.bytes;
    message.BufferLength = call.length;
    message.ProcNum = call.operation;
    HRESULT status;
    uint32_t code = Guarded([&] {
        IRpcStubBuffer* stub;
        status = FindStub(object, call.iid, &stub);
        if (status >= 0 && call.operation != 0) status = stub->Invoke(&message, &channel);
    });
    Message reply = ReplyWith(code ? RPC_E_SERVERFAULT : status);
    if (reply.status < 0 || call.operation == 0) return reply;
    reply.representation = message.DataRepresentation;
    reply.length = message.BufferLength;
    reply.bytes = message.Buffer;
    return reply;
}

}  // namespace

Export ExportObject(IUnknown* identity) {
    static uint64_t lastNumber = 0;
    std::unique_lock lock(exportsMutex);
    for (const Export& object : exports) {
        if (object->identity != identity || object->home->IsClosed()) continue;
        object->references++;
        Export known = object;
        lock.unlock();
        Release(identity);
        return known;
    }
    return exports.emplace_back(new ExportedObject{++lastNumber, ThisApartment(), 1, identity});
}

Export HoldExport(uint64_t number) {
    std::lock_guard lock(exportsMutex);
    for (const Export& object : exports) {
        if (object->number != number) continue;
        object->references++;
        return object;
    }
    return nullptr;
}

void ReleaseExport(const Export& object) {
    {
        std::lock_guard lock(exportsMutex);
        if (--object->references > 0) return;
        std::erase(exports, object);
    }
    if (object->home == ThisApartment()) {
        Disconnect(*object);
    } else {
        object->home->Post([object] { Disconnect(*object); });
    }
}

void DisconnectObjects() {
    std::unique_lock lock(exportsMutex);
    std::vector<Export> all = exports;
    lock.unlock();
    for (const Export& object : all) {
        if (object->home == ThisApartment()) Disconnect(*object);
    }
}

void Deliver(const Message& call, std::function<void(const Message&)> answer) {
    Export object = HoldExport(call.object);
    bool isPosted = object && object->home->Post([=] {
        Message reply = Serve(*object, call);
        ReleaseExport(object);
        answer(reply);
    });
    if (isPosted) return;
    if (object) ReleaseExport(object);
    answer(ReplyWith(RPC_E_DISCONNECTED));
}
