// Apartments: the queue of each thread, in which other threads leave work with the thread's objects.
#pragma once
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

using Task = std::function<void()>;

class Apartment {
public:
    // Returns false when the thread has ended and nobody will run the task.
    bool Post(Task);

    // Runs tasks until `condition`, which other threads change with Set.
    void ServeUntil(const bool& condition);
    void ServeWaiting();  // only the tasks that are there
    void WaitFor(const bool& condition);
    void Set(bool& condition);

    void Close();
    bool IsClosed() const { return isClosed; }

private:
    void RunFirst(std::unique_lock<std::mutex>&);

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<Task> tasks;
    std::atomic<bool> isClosed = false;
};

const std::shared_ptr<Apartment>& ThisApartment();
