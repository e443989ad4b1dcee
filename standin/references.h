// References to objects, as they stand in messages in place of interface pointers.
#pragma once
#include "platform/platform.h"

// Opaque bytes, the same in every data representation.
constexpr uint32_t ReferenceSize = 32;

// Refers to an object that is not null, and holds it until the buffer is freed. Fails when nobody serves the interface.
HRESULT WriteReference(const uint8_t* buffer, uint8_t* place, const IID&, IUnknown* object);

// Returns an interface pointer that the caller owns. Fails, with null, when the reference leads to no living object.
HRESULT ReadReference(const uint8_t* place, const IID&, void** pointer);
