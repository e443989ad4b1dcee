// The DLLs that serve interfaces: loading each once, registering it, and finding the one that serves an interface.
#include "standin/modules.h"
#include "standin/demands.h"
#include "standin/loader.h"
#include "standin/registry.h"

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <stdexcept>

namespace {

std::mutex modulesMutex;
std::map<std::string, uint8_t*> modules;  // their base addresses, by path

// Every DLL is loaded once for the whole process.
uint8_t* OpenModule(const char* path) {
    char absolutePath[PATH_MAX];
    if (!realpath(path, absolutePath)) {
        throw std::runtime_error(std::string(path) + " is not here: build it, and start in the project's folder");
    }
    std::lock_guard lock(modulesMutex);
    uint8_t*& module = modules[absolutePath];
    if (!module) module = LoadModule(absolutePath);
    return module;
}

std::string PathOf(const void* base) {
    std::lock_guard lock(modulesMutex);
    for (const auto& [path, module] : modules) {
        if (module == base) return path;
    }
    return {};
}

// An empty path removes the registration.
HRESULT Register(const std::string& path, const ProxyFileInfo* const* files, const CLSID& factory) {
    std::string factoryKey = RegistryKey("class", factory);
    std::map<std::string, std::string> entries{{factoryKey, path}};
    for (; *files; files++) {
        for (int i = 0; i < (*files)->TableSize; i++) {
            std::string& entry = entries[RegistryKey("interface", *(*files)->pStubVtblList[i]->piid)];
            if (!path.empty()) entry = std::string((*files)->pNamesArray[i]) + ", " + factoryKey;
        }
    }
    return WriteRegistry(entries) ? S_OK : SELFREG_E_CLASS;
}

// The class that is asked for is the registered one, whatever the DLL would name now.
HRESULT GetFactory(const std::string& classKey, IPSFactoryBuffer** factory) {
    CLSID clsid = ParseGuid(classKey.substr(classKey.find('{') + 1));
    void* getClassObject = FindExport(OpenModule(ReadRegistry(classKey).c_str()), "DllGetClassObject");
    return CallLibrary(getClassObject, &clsid, &IID_IPSFactoryBuffer, factory);
}

}  // namespace

HRESULT CallExport(const char* path, const char* name) { return CallLibrary(FindExport(OpenModule(path), name)); }

HRESULT FindFactory(const IID& iid, IPSFactoryBuffer** factory) {
    if (iid == IID_IDispatch) return GetDispatchFactory(factory);
    std::string entry = ReadRegistry(RegistryKey("interface", iid));
    if (entry.empty()) return REGDB_E_IIDNOTREG;
    try {
        return GetFactory(entry.substr(entry.find("class ")), factory);
    } catch (const std::runtime_error& fault) {
        fprintf(stderr, "%s\n", fault.what());
        return REGDB_E_CLASSNOTREG;
    }
}

extern "C" {

HRESULT __stdcall NdrDllRegisterProxy(void* module, const ProxyFileInfo* const* files, const CLSID* factory) {
    std::string path = PathOf(module);
    return path.empty() ? SELFREG_E_CLASS : Register(path, files, *factory);
}

HRESULT __stdcall NdrDllUnregisterProxy(void* module, const ProxyFileInfo* const* files, const CLSID* factory) {
    return PathOf(module).empty() ? SELFREG_E_CLASS : Register({}, files, *factory);
}

}  // extern "C"
