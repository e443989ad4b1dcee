// COM as programs see it: threads that serve calls, and class objects.
#include "standin/com.h"
#include "standin/connection.h"
#include "standin/references.h"
#include "standin/registry.h"

#include <future>
#include <sstream>

namespace {

// One flag per thread, so StopServing ends the serving of the thread that runs it and of no other.
thread_local bool isStopping;

std::mutex classObjectsMutex;
std::map<std::string, uint8_t*> classObjects;  // their references, by registry key

// Returns what it replaces.
uint8_t* SetClassObject(const std::string& key, uint8_t* reference) {
    std::lock_guard lock(classObjectsMutex);
    return std::exchange(classObjects[key], reference);
}

}  // namespace

void ServeCalls() {
    isStopping = false;
    ThisApartment()->ServeUntil(isStopping);
    DisconnectObjects();
}

void StopServing() { ThisApartment()->Set(isStopping); }

void ServeWaitingCalls() { ThisApartment()->ServeWaiting(); }

ServingThread::ServingThread(std::function<void()> prepare) {
    std::promise<void> isReady;
    std::future<void> ready = isReady.get_future();
    thread = std::thread([this, prepare, isReady = std::move(isReady)]() mutable {
        PrepareThread();
        // Stored before set_value, so that the destructor finds it once the constructor has
        // returned.
        apartment = ThisApartment();
        prepare();
        isReady.set_value();
        ServeCalls();
    });
    ready.wait();
}

ServingThread::~ServingThread() {
    // Posted because the flag is thread-local: a direct call would set that of the destroying
    // thread, and join would go on waiting.
    apartment->Post(StopServing);
    thread.join();
}

// ---- Class objects: the registry has their references as text

HRESULT RegisterClassObject(const CLSID& clsid, IUnknown* object) {
    uint8_t* reference = NewBuffer(ReferenceSize);
    HRESULT result = WriteReference(reference, reference, IID_IUnknown, object);
    // Comes before the text is written, since other processes can find the object from then on.
    AcceptConnections();
    std::string key = RegistryKey("server", clsid), text;
    // Decimal numbers with a space after each: the bytes 7, 0, 255 become "7 0 255 ", which
    // GetClassObject reads back.
    for (uint32_t i = 0; i < ReferenceSize; i++) text += std::to_string(reference[i]) + " ";
    if (result >= 0 && !WriteRegistry({{key, text}})) result = REGDB_E_WRITEREGDB;
    // A failure frees the new reference. Success stores it and frees the one it replaces, which is
    // null at the first registration.
    FreeBuffer(result < 0 ? reference : SetClassObject(key, reference));
    return result;
}

void RevokeClassObject(const CLSID& clsid) {
    std::string key = RegistryKey("server", clsid);
    uint8_t* reference = SetClassObject(key, nullptr);
    // The text is emptied before the reference is freed. A second revocation finds null and leaves
    // the registry alone.
    if (reference) WriteRegistry({{key, ""}});
    FreeBuffer(reference);
}

HRESULT GetClassObject(const CLSID& clsid, const IID& iid, void** pointer) {
    *pointer = nullptr;
    std::istringstream text(ReadRegistry(RegistryKey("server", clsid)));
    uint8_t reference[ReferenceSize];
    for (uint8_t& byte : reference) {
        int number;
        // Text that is empty or has too few numbers ends here.
        if (!(text >> number)) return REGDB_E_CLASSNOTREG;
        byte = number;
    }
    void* object;
    HRESULT result = ReadReference(reference, IID_IUnknown, &object);
    if (result < 0) return result;
    result = QueryInterface(static_cast<IUnknown*>(object), iid, pointer);
    // Gives back what ReadReference returned, also when QueryInterface failed; the caller keeps
    // only `pointer`.
    Release(static_cast<IUnknown*>(object));
    return result;
}
