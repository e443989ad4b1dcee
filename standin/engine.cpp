// The NDR engine's calls: each sizes, writes, reads or frees one value as its entry of the type format string says.
#include "standin/counts.h"
#include "standin/format.h"
#include "standin/references.h"
#include "standin/runtime.h"

#include <algorithm>
#include <cstdlib>

namespace {

// What an entry puts in the message itself: a base type, or the 4-byte referent before anything else.
uint32_t WireWidth(const uint8_t* entry) {
    return *entry == FC_USER_MARSHAL || *entry == FC_IP ? 4 : BaseTypeWidths[*entry];
}

uint32_t MemoryWidth(const uint8_t* entry) {
    return *entry == FC_USER_MARSHAL ? ReadFormat<uint16_t>(entry + 4) : WireWidth(entry);
}

const USER_MARSHAL_ROUTINE_QUADRUPLE& Routines(MIDL_STUB_MESSAGE* message, const uint8_t* entry) {
    return message->StubDesc->aUserMarshalQuadruple[ReadFormat<uint16_t>(entry + 2)];
}

IID InterfaceOf(const uint8_t* entry) { return ReadFormat<IID>(entry + 2); }

// Each operation of the engine knows one kind of entry, and takes any other for that kind.
const uint8_t* Entry(const uint8_t* format, FormatCharacter kind) {
    Demand(*format == kind, "an operation of the engine is given an entry of its own kind");
    return format;
}

const uint8_t* BehindPointer(const uint8_t* format) { return Pointee(Entry(format, FC_RP)); }

// In all of these, `place` is the address of the value, also where the value is a pointer. The flags of user-marshal
// routines are the message's own field, by which they find the message.

void Size(MIDL_STUB_MESSAGE* message, const uint8_t* entry, void* place) {
    uint32_t width = WireWidth(entry);
    message->BufferLength = AlignUp(message->BufferLength, width) + width;
    if (*entry == FC_USER_MARSHAL) {
        message->BufferLength =
            Routines(message, entry).pfnBufferSize(&message->dwDestContext, message->BufferLength, place);
    } else if (*entry == FC_IP && *static_cast<IUnknown**>(place)) {
        message->BufferLength += ReferenceSize;
    }
}

void Write(MIDL_STUB_MESSAGE* message, const uint8_t* entry, void* place) {
    uint32_t width = WireWidth(entry);
    auto position = reinterpret_cast<uint8_t*>(AlignUp(reinterpret_cast<uintptr_t>(message->Buffer), width));
    message->Buffer = position + width;
    if (*entry == FC_USER_MARSHAL) {
        memcpy(position, "User", width);
        message->Buffer = Routines(message, entry).pfnMarshall(&message->dwDestContext, message->Buffer, place);
    } else if (*entry == FC_IP) {
        IUnknown* object = *static_cast<IUnknown**>(place);
        uint32_t referent = object ? 1 : 0;
        memcpy(position, &referent, width);
        if (object) {
            RaiseFailure(WriteReference(message->RpcMsg->Buffer, message->Buffer, InterfaceOf(entry), object));
            message->Buffer += ReferenceSize;
        }
    } else {
        memcpy(position, place, width);
    }
}

void Read(MIDL_STUB_MESSAGE* message, const uint8_t* entry, void* place) {
    uint32_t width = WireWidth(entry);
    const uint8_t* position = Take(message, width, width);
    bool isBaseType = *entry != FC_USER_MARSHAL && *entry != FC_IP;
    if (isBaseType) {
        memcpy(place, position, width);
        return;
    }
    auto old = static_cast<const uint8_t*>(place);
    Demand(std::all_of(old, old + MemoryWidth(entry), std::logical_not()),
           "a value is read into an empty place, as the engine frees what it finds there");
    if (ReadFormat<uint32_t>(position) == 0) return;
    if (*entry == FC_IP) {
        RaiseFailure(ReadReference(Take(message, 1, ReferenceSize), InterfaceOf(entry), static_cast<void**>(place)));
    } else {
        message->Buffer = Routines(message, entry).pfnUnmarshall(&message->dwDestContext, message->Buffer, place);
    }
}

// Leaves litter, so that the value can be neither used nor freed again.
void Free(MIDL_STUB_MESSAGE* message, const uint8_t* entry, void* place) {
    Demand(message->pfnAllocate == message->StubDesc->pfnAllocate && message->pfnFree == message->StubDesc->pfnFree,
           "the engine frees with the descriptor and the allocator that the stub message names");
    if (*entry == FC_USER_MARSHAL) {
        Routines(message, entry).pfnFree(&message->dwDestContext, place);
    } else if (*entry == FC_IP && *static_cast<IUnknown**>(place)) {
        Release(*static_cast<IUnknown**>(place));
    }
    memset(place, Litter, MemoryWidth(entry));
}

// A null pointer is given a place before the value is read, so that a failure half-way leaves something to free.
void ReadBehindPointer(MIDL_STUB_MESSAGE* message, const uint8_t* entry, void** pointer, bool mustAllocate) {
    if (mustAllocate || !*pointer) {
        *pointer = message->StubDesc->pfnAllocate(MemoryWidth(entry));
        memset(*pointer, 0, MemoryWidth(entry));
    }
    Read(message, entry, *pointer);
}

}  // namespace

extern "C" {

void* __stdcall NdrOleAllocate(size_t size) {
    counts.places++;
    return memset(malloc(size), Litter, size);
}

void __stdcall NdrOleFree(void* place) {
    if (place) counts.places--;
    free(place);
}

void __stdcall NdrUserMarshalBufferSize(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Size(message, Entry(format, FC_USER_MARSHAL), value);
}

uint8_t* __stdcall NdrUserMarshalMarshall(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Write(message, Entry(format, FC_USER_MARSHAL), value);
    return nullptr;
}

uint8_t* __stdcall NdrUserMarshalUnmarshall(MIDL_STUB_MESSAGE* message, void** value, const uint8_t* format,
                                            uint8_t mustAllocate) {
    ReadBehindPointer(message, Entry(format, FC_USER_MARSHAL), value, mustAllocate);
    return nullptr;
}

void __stdcall NdrUserMarshalFree(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Free(message, Entry(format, FC_USER_MARSHAL), value);
}

void __stdcall NdrPointerBufferSize(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Size(message, BehindPointer(format), value);
}

uint8_t* __stdcall NdrPointerMarshall(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Write(message, BehindPointer(format), value);
    return nullptr;
}

uint8_t* __stdcall NdrPointerUnmarshall(MIDL_STUB_MESSAGE* message, void** value, const uint8_t* format,
                                        uint8_t mustAllocate) {
    ReadBehindPointer(message, BehindPointer(format), value, mustAllocate);
    return nullptr;
}

void __stdcall NdrPointerFree(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    if (!value) return;
    Free(message, BehindPointer(format), value);
    if (!(format[1] & FC_ALLOCED_ON_STACK)) message->StubDesc->pfnFree(value);
}

void __stdcall NdrInterfacePointerBufferSize(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Size(message, Entry(format, FC_IP), &value);
}

uint8_t* __stdcall NdrInterfacePointerMarshall(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Write(message, Entry(format, FC_IP), &value);
    return nullptr;
}

uint8_t* __stdcall NdrInterfacePointerUnmarshall(MIDL_STUB_MESSAGE* message, void** value, const uint8_t* format,
                                                 uint8_t) {
    Read(message, Entry(format, FC_IP), value);
    return nullptr;
}

void __stdcall NdrInterfacePointerFree(MIDL_STUB_MESSAGE* message, void* value, const uint8_t* format) {
    Free(message, Entry(format, FC_IP), &value);
}

void __stdcall NdrSimpleTypeMarshall(MIDL_STUB_MESSAGE* message, void* value, uint8_t formatCharacter) {
    Write(message, &formatCharacter, value);
}

void __stdcall NdrSimpleTypeUnmarshall(MIDL_STUB_MESSAGE* message, void* value, uint8_t formatCharacter) {
    Read(message, &formatCharacter, value);
}

void __stdcall NdrClearOutParameters(MIDL_STUB_MESSAGE* message, const uint8_t* format, void* value) {
    if (!value) return;
    Free(message, BehindPointer(format), value);
    memset(value, 0, MemoryWidth(Pointee(format)));
}
}
