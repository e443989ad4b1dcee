// Gives out and takes back the memory of messages.
#include "standin/buffers.h"
#include "standin/counts.h"

#include <cstdlib>
#include <map>
#include <mutex>
#include <utility>

namespace {

std::mutex tasksMutex;
auto& tasks = *new std::multimap<const uint8_t*, std::function<void()>>;  // for threads that outlive main()

}  // namespace

uint8_t* NewBuffer(uint32_t size) {
    auto buffer = static_cast<uint8_t*>(calloc(size, 1));  // as the gaps between values travel too
    if (buffer) counts.buffers++;
    return buffer;
}

void FreeBuffer(uint8_t* buffer) {
    if (!buffer) return;
    for (const auto& task : TakeTasks(buffer)) task();
    free(buffer);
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
