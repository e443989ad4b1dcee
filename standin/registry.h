// The registry that the stand-in's processes share: a text file with a line for each interface, class and server.
#pragma once
#include "platform/platform.h"

#include <map>
#include <string>

// Begins an empty registry that only this process and the servers that it starts know. It ends with them.
void NewRegistry();

void SetRegistry(const char* path);
const std::string& RegistryPath();

std::string RegistryKey(const char* kind, const GUID&);  // kinds are "interface", "class" and "server"
GUID ParseGuid(const std::string&);                      // from its digits and hyphens

std::string ReadRegistry(const std::string& key);  // empty when there is no such entry

// Adds, replaces and, where the value is empty, removes. Returns whether the file could be written.
bool WriteRegistry(const std::map<std::string, std::string>& values);
