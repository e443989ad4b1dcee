// The table of parameter kinds, and the steps of the plain values, which the library reads and writes itself.
#include "frame/kinds.h"

#include "platform/formats.h"

namespace {

template <typename T>
uint8_t* __stdcall MarshalPlain(MIDL_STUB_MESSAGE* message, void* value, const uint8_t*) {
    Write(message, *static_cast<T*>(value));
    return nullptr;
}

template <typename T>
uint8_t* __stdcall UnmarshalPlain(MIDL_STUB_MESSAGE* message, void** value, const uint8_t*, uint8_t) {
    *static_cast<T*>(*value) = Read<T>(message);
    return nullptr;
}

uint8_t* __stdcall MarshalEnum(MIDL_STUB_MESSAGE* message, void* value, const uint8_t*) {
    NdrSimpleTypeMarshall(message, value, FC_ENUM32);
    return nullptr;
}

uint8_t* __stdcall UnmarshalEnum(MIDL_STUB_MESSAGE* message, void** value, const uint8_t*, uint8_t) {
    NdrSimpleTypeUnmarshall(message, *value, FC_ENUM32);
    return nullptr;
}

template <typename T>
constexpr KindSteps Plain = {nullptr, MarshalPlain<T>, UnmarshalPlain<T>, nullptr};

}  // namespace

#define USER_MARSHAL NdrUserMarshalBufferSize, NdrUserMarshalMarshall, NdrUserMarshalUnmarshall
#define POINTER NdrPointerBufferSize, NdrPointerMarshall, NdrPointerUnmarshall
#define INTERFACE NdrInterfacePointerBufferSize, NdrInterfacePointerMarshall, NdrInterfacePointerUnmarshall

const KindSteps kindSteps[KindCount] = {
    /* InChar             */ Plain<uint8_t>,
    /* InShort            */ Plain<uint16_t>,
    /* InLong             */ Plain<uint32_t>,
    /* InDouble           */ Plain<uint64_t>,
    /* InEnum             */ {nullptr, MarshalEnum, UnmarshalEnum, nullptr},
    /* InValue            */ {USER_MARSHAL, NdrUserMarshalFree},
    /* InInterface        */ {INTERFACE, NdrInterfacePointerFree},
    /* InValuePointer     */ {USER_MARSHAL, NdrPointerFree},
    /* InInterfacePointer */ {POINTER, NdrPointerFree},
    /* OutChar            */ Plain<uint8_t>,
    /* OutShort           */ Plain<uint16_t>,
    /* OutLong            */ Plain<uint32_t>,
    /* OutDouble          */ Plain<uint64_t>,
    /* OutEnum            */ {nullptr, NdrPointerMarshall, NdrPointerUnmarshall, nullptr},
    /* OutPointer         */ {USER_MARSHAL, NdrPointerFree},
    /* OutInterface       */ {POINTER, NdrPointerFree},
    /* OutVariant         */ {USER_MARSHAL, NdrPointerFree},
};
