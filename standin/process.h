// The processes of a run: a client, and the servers that it starts.
#pragma once
#include <cstdint>
#include <sys/types.h>

// The number by which others reach this process. Random, because process ids repeat between containers and over time.
uint64_t ThisProcess();

// Starts this program once more, with the same registry. It ends with the calling thread at the latest.
pid_t StartServerProcess();

// Returns whether this process was started as a server, and then takes up its client's registry.
bool JoinClient();
