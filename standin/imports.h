// What a DLL can import here.
#pragma once
#include <map>
#include <string>

// By module and name, or module and ordinal: "RPCRT4.dll NdrConvert", "OLEAUT32.dll @283".
const std::map<std::string, const void*>& PlatformOperations();
