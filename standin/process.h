// The processes of a run: a client, and the servers that it starts.
#pragma once
#include <sys/types.h>

// Starts this program once more, with the same registry. It ends with the calling thread at the latest.
pid_t StartServerProcess();

// Returns whether this process was started as a server, and then takes up its client's registry.
bool JoinClient();
