// COM: objects that are called from other threads and processes, through the registered proxies and stubs.
#pragma once
#include "standin/apartment.h"
#include "standin/runtime.h"

#include <thread>

// Every thread is an apartment: an object is called on the thread that passed it on, one call after the other, while
// that thread serves calls or waits for the reply to one of its own. Proxies can be used on any thread.

// Serves calls until StopServing is called on this thread, then disconnects all clients from its objects.
void ServeCalls();
void StopServing();

// Serves only what has arrived, as a client must now and then whose objects others may release.
void ServeWaitingCalls();

// A thread that runs `prepare` and then serves calls, until this object is destroyed.
class ServingThread {
public:
    explicit ServingThread(std::function<void()> prepare);
    ~ServingThread();

private:
    std::shared_ptr<Apartment> apartment;
    std::thread thread;
};

// Offers an object, under a class identifier, to all processes that use the same registry.
HRESULT RegisterClassObject(const CLSID&, IUnknown* object);
void RevokeClassObject(const CLSID&);
HRESULT GetClassObject(const CLSID&, const IID&, void** pointer);

// What server objects have in common. Derives from an interface on IDispatch that is written as a class of stdcall
// operations. Lives as long as its owner, who can tell from the count whether clients still refer to it.
template <typename Interface, const IID& iid>
struct Object : Interface {
    std::atomic<uint32_t> references = 1;

    HRESULT __stdcall QueryInterface(const IID& wanted, void** pointer) override {
        bool isKnown = wanted == iid || wanted == IID_IDispatch || wanted == IID_IUnknown;
        *pointer = isKnown ? this : nullptr;
        if (!isKnown) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t __stdcall AddRef() override { return ++references; }
    uint32_t __stdcall Release() override { return --references; }

    HRESULT __stdcall GetTypeInfoCount(uint32_t*) override { return E_NOTIMPL; }
    HRESULT __stdcall GetTypeInfo(uint32_t, uint32_t, void**) override { return E_NOTIMPL; }
    HRESULT __stdcall GetIDsOfNames(const IID&, const char16_t**, uint32_t, uint32_t, int32_t*) override {
        return E_NOTIMPL;
    }
    HRESULT __stdcall Invoke(int32_t, const IID&, uint32_t, uint16_t, DISPPARAMS*, VARIANT*, void*,
                             uint32_t*) override {
        return E_NOTIMPL;
    }
};
