// The interface tables of a copy of the library of the tests' own, which no runtime has completed.
#pragma once
#include "standin/loader.h"
#include "standin/runtime.h"
#include "tests/definitions.h"

#include <algorithm>

constexpr char libraryPath[] = "build/VOZEZ.dll";

inline uint8_t* Image() {
    static uint8_t* const image = LoadModule(libraryPath);
    return image;
}

struct ProxyDllInfo {
    const ProxyFileInfo* const* files;
    const IID* factory;
};

inline ProxyDllInfo Info() {
    ProxyDllInfo info = {};
    CallLibrary(FindExport(Image(), "GetProxyDllInfo"), &info.files, &info.factory);
    return info;
}

inline const ProxyFileInfo& File() {
    static const ProxyFileInfo& file = *Info().files[0];
    return file;
}

// The library's lists are sorted by the bytes of the IIDs.
inline int PositionOf(const Interface& interface) {
    return std::count_if(Interfaces().begin(), Interfaces().end(),
                         [&](const Interface& other) { return memcmp(&other.iid, &interface.iid, sizeof(IID)) < 0; });
}
inline const CInterfaceProxyVtbl& ProxyOf(const Interface& interface) {
    return *File().pProxyVtblList[PositionOf(interface)];
}
inline const CInterfaceStubVtbl& StubOf(const Interface& interface) {
    return *File().pStubVtblList[PositionOf(interface)];
}
inline const uint8_t* TypeFormats() { return StubOf(Interfaces()[0]).pServerInfo->pStubDesc->pFormatTypes; }
