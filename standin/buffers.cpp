// Gives out and takes back the memory of messages.
#include "standin/buffers.h"
#include "standin/counts.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <mutex>
#include <utility>

namespace {

std::mutex tasksMutex;
auto& tasks = *new std::multimap<const uint8_t*, std::function<void()>>;  // for threads that outlive main()

// A buffer's size stands before it, and litter behind it that shows whether anybody wrote too far.
constexpr uint32_t HeaderSize = 8, FenceSize = 32;

}  // namespace

uint8_t* NewBuffer(uint32_t size) {
    if (size > INT32_MAX) return nullptr;
    auto memory = static_cast<uint8_t*>(malloc(HeaderSize + size + FenceSize));
    if (!memory) return nullptr;
    memcpy(memory, &size, sizeof size);
    memset(memory + HeaderSize, Litter, size + FenceSize);
    counts.buffers++;
    return memory + HeaderSize;
}

void FreeBuffer(uint8_t* buffer) {
    if (!buffer) return;
    for (const auto& task : TakeTasks(buffer)) task();
    uint32_t size;
    memcpy(&size, buffer - HeaderSize, sizeof size);
    Demand(std::count(buffer + size, buffer + size + FenceSize, Litter) == FenceSize,
           "a buffer has the bytes that were asked for and not one more");
    std::fill_n<volatile uint8_t*>(buffer, size, Litter);  // the compiler would drop a plain write before free
    free(buffer - HeaderSize);
    counts.buffers--;
}

void DoWhenFreed(const uint8_t* buffer, std::function<void()> task) {
    std::lock_guard lock(tasksMutex);
    tasks.emplace(buffer, std::move(task));
}

std::vector<std::function<void()>> TakeTasks(const uint8_t* buffer) {
    std::vector<std::function<void()>> taken;
    std::lock_guard lock(tasksMutex);
    while (auto found = tasks.extract(buffer)) taken.push_back(std::move(found.mapped()));
    return taken;
}
