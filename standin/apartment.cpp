// The work of apartments: waiting, and serving other threads meanwhile.
#include "standin/apartment.h"

#include <utility>

bool Apartment::Post(Task task) {
    std::lock_guard lock(mutex);
    if (isClosed) return false;
    tasks.push_back(std::move(task));
    changed.notify_all();
    return true;
}

void Apartment::RunFirst(std::unique_lock<std::mutex>& lock) {
    Task task = std::move(tasks.front());
    tasks.pop_front();
    lock.unlock();
    task();
    task = nullptr;
    lock.lock();
}

void Apartment::ServeUntil(const bool& condition) {
    std::unique_lock lock(mutex);
    while (!condition) {
        if (tasks.empty()) {
            changed.wait(lock);
        } else {
            RunFirst(lock);
        }
    }
}

void Apartment::ServeWaiting() {
    std::unique_lock lock(mutex);
    while (!tasks.empty()) RunFirst(lock);
}

void Apartment::WaitFor(const bool& condition) {
    std::unique_lock lock(mutex);
    changed.wait(lock, [&] { return condition; });
}

void Apartment::Set(bool& condition) {
    std::lock_guard lock(mutex);
    condition = true;
    changed.notify_all();
}

void Apartment::Close() {
    isClosed = true;
    ServeWaiting();
}

const std::shared_ptr<Apartment>& ThisApartment() {
    // The thread's objects may be gone when it ends: what still waits then only learns that they are disconnected.
    struct OfThread {
        std::shared_ptr<Apartment> apartment = std::make_shared<Apartment>();
        ~OfThread() { apartment->Close(); }
    };
    thread_local OfThread thread;
    return thread.apartment;
}
