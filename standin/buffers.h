// Memory for the bytes of a message, with which whatever the message refers to is released.
#pragma once
#include <cstdint>
#include <functional>
#include <vector>

uint8_t* NewBuffer(uint32_t size);  // at a multiple of 8; null when there is no room
void FreeBuffer(uint8_t*);          // ignores null

// What is to be done when the buffer is freed. Taking leaves that to the caller.
void DoWhenFreed(const uint8_t* buffer, std::function<void()> task);
std::vector<std::function<void()>> TakeTasks(const uint8_t* buffer);
