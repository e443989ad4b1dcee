// COM as programs see it: threads that serve calls, and class objects.
#include "standin/com.h"
#include "standin/connection.h"
#include "standin/exceptions.h"
#include "standin/registry.h"

#include <future>
#include <sstream>

namespace {

thread_local bool isStopping;

std::mutex classObjectsMutex;
std::map<std::string, uint8_t*> classObjects;  // wrapped, by registry key

// Returns what it replaces.
uint8_t* SetClassObject(const std::string& key, uint8_t* wrapped) {
    std::lock_guard lock(classObjectsMutex);
    return std::exchange(classObjects[key], wrapped);
}

}  // namespace

void ServeCalls() {
    isStopping = false;
    ThisApartment()->ServeUntil(isStopping);
    DisconnectObjects();
}

void StopServing() {
    ThisApartment()->Set(isStopping);
}

void ServeWaitingCalls() {
    ThisApartment()->ServeWaiting();
}

ServingThread::ServingThread(std::function<void()> prepare) {
    std::promise<void> isReady;
    std::future<void> ready = isReady.get_future();
    thread = std::thread([this, prepare, isReady = std::move(isReady)]() mutable {
        PrepareThread();
        apartment = ThisApartment();
        prepare();
        isReady.set_value();
        ServeCalls();
    });
    ready.wait();
}

ServingThread::~ServingThread() {
    apartment->Post(StopServing);
    thread.join();
}

// ---- Class objects: the registry has their references as text

HRESULT RegisterClassObject(const CLSID& clsid, IUnknown* object) {
    uint8_t* wrapped;
    HRESULT result = WrapInterface(IID_IUnknown, object, &wrapped);
    if (result < 0) return result;
    AcceptConnections();
    std::string key = RegistryKey("server", clsid), text;
    for (uint32_t i = 0; i < ReferenceSize; i++) text += std::to_string(wrapped[i]) + " ";
    if (!WriteRegistry({{key, text}})) {
        FreeBuffer(wrapped);
        return REGDB_E_WRITEREGDB;
    }
    FreeBuffer(SetClassObject(key, wrapped));
    return S_OK;
}

void RevokeClassObject(const CLSID& clsid) {
    std::string key = RegistryKey("server", clsid);
    uint8_t* wrapped = SetClassObject(key, nullptr);
    if (wrapped) WriteRegistry({{key, ""}});
    FreeBuffer(wrapped);
}

HRESULT GetClassObject(const CLSID& clsid, const IID& iid, void** pointer) {
    *pointer = nullptr;
    std::istringstream text(ReadRegistry(RegistryKey("server", clsid)));
    uint8_t wrapped[ReferenceSize];
    for (uint8_t& byte : wrapped) {
        int number;
        if (!(text >> number)) return REGDB_E_CLASSNOTREG;
        byte = number;
    }
    void* object;
    HRESULT result = UnwrapInterface(wrapped, IID_IUnknown, &object);
    if (result < 0) return result;
    result = QueryInterface(static_cast<IUnknown*>(object), iid, pointer);
    Release(static_cast<IUnknown*>(object));
    return result;
}
