// The DLLs that serve interfaces: each is loaded once, registers itself, and is found by what it serves.
#pragma once
#include "standin/runtime.h"

// Calls an export without parameters, such as DllRegisterServer. Throws std::runtime_error when there is no such DLL.
HRESULT CallExport(const char* path, const char* name);

// The factory that serves an interface: the registered one, or the stand-in's own for IDispatch.
HRESULT FindFactory(const IID&, IPSFactoryBuffer**);
