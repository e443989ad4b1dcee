// Loads a 32-bit Windows DLL into this process, so that the very file that users get is what runs.
#pragma once
#include <cstdint>

// Maps the file, joins its imports to this program's functions of the same names and calls its entry point. Returns its
// base address. Throws std::runtime_error with one clear line when it can't.
uint8_t* LoadModule(const char* path);

void* FindExport(uint8_t* module, const char* name);  // null when there is none
