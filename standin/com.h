// COM: objects that are called from other threads and processes, through the registered proxies and stubs.
#pragma once
#include "standin/apartment.h"
#include "standin/references.h"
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
