// Loads a 32-bit Windows DLL into this process, so that the very file that users get is what runs.
#pragma once
#include <cstdint>

struct Module {
    uint8_t* base;
    uint32_t size;
};

// Maps the file, joins its imports to this program's functions of the same names and calls its entry point.
// Throws std::runtime_error with one clear line when it can't.
Module LoadModule(const char* path);
void UnloadModule(Module);

void* FindExport(Module, const char* name);  // null when there is none
