// Loads a 32-bit Windows DLL into this process, so that the very file that users get is what runs.
#pragma once
#include "standin/image.h"

#include <string>

// Maps the file, joins its imports to the platform's operations and calls its entry point. Returns its base address.
// Throws std::runtime_error with one clear line when it can't.
uint8_t* LoadModule(const char* path);

bool CallEntryPoint(uint8_t* module, uint32_t reason);

void* FindExport(uint8_t* module, const char* name);  // throws when there is none

// An entry of a descriptor's list of names, as imports.h writes it.
std::string ImportName(uint8_t* module, const ImportDescriptor&, uint32_t import);
