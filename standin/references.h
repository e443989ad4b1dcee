// Interface pointers inside messages: how the NDR engine and the automation types send and receive them.
#pragma once
#include "platform/platform.h"
#include "standin/buffers.h"

// A reference to an object, as it stands in a message: opaque bytes, the same in every data representation.
constexpr uint32_t ReferenceSize = 32;

// Writes the reference of an object that is not null. It holds the object until the message's buffer is freed.
// Raises the failure code when nobody serves the interface.
void MarshalReference(MIDL_STUB_MESSAGE*, uint8_t* place, const IID&, IUnknown* object);

// Reads a reference and returns an interface pointer that the caller owns. Raises when it names no living object.
IUnknown* UnmarshalReference(MIDL_STUB_MESSAGE*, const uint8_t* place, const IID&);

// Puts a reference into a buffer of its own, for another thread to read. Free the buffer when nobody needs it any more.
HRESULT WrapInterface(const IID&, IUnknown* object, uint8_t** wrapped);
HRESULT UnwrapInterface(const uint8_t* wrapped, const IID&, void** pointer);

inline HRESULT QueryInterface(IUnknown* object, const IID& iid, void** pointer) {
    return reinterpret_cast<HRESULT (__stdcall*)(IUnknown*, const IID*, void**)>(object->lpVtbl[0])(object, &iid, pointer);
}

inline uint32_t AddRef(IUnknown* object) {
    return reinterpret_cast<uint32_t (__stdcall*)(IUnknown*)>(object->lpVtbl[1])(object);
}

inline uint32_t Release(IUnknown* object) {
    return reinterpret_cast<uint32_t (__stdcall*)(IUnknown*)>(object->lpVtbl[2])(object);
}

// What the automation library's user-marshal routines find behind their `flags`.
struct UserMarshalContext {
    uint32_t flags;
    MIDL_STUB_MESSAGE* message;
};
