// Turns messages from one byte order into the other, guided by the format strings alone.
#include "standin/convert.h"
#include "standin/buffers.h"
#include "standin/format.h"
#include "standin/references.h"

#include <algorithm>
#include <vector>

namespace {

struct BadMessage {};

struct Walk {
    uint8_t* position;
    uint8_t* end;
    bool isToLocal;
    uint32_t depth;
};

// What the pointers of a structure or an array lead to stands after the whole of it: the entries of what is to come.
using Pointees = std::vector<const uint8_t*>;

constexpr uint32_t MaximumDepth = 200;  // of pointers behind pointers: a variant inside a variant takes up to five

void ConvertValue(Walk&, const uint8_t* entry, Pointees&);

uint8_t* Skip(Walk& walk, uint32_t alignment, uint32_t width) {
    walk.position = reinterpret_cast<uint8_t*>(AlignUp(reinterpret_cast<uintptr_t>(walk.position), alignment));
    if (walk.position > walk.end || static_cast<uint32_t>(walk.end - walk.position) < width) throw BadMessage();
    walk.position += width;
    return walk.position - width;
}

void Swap(Walk& walk, uint32_t width) {
    uint8_t* value = Skip(walk, width, width);
    std::reverse(value, value + width);
}

// Swaps a number that steers the walk, and returns it.
uint32_t ConvertNumber(Walk& walk) {
    Swap(walk, 4);
    auto swapped = ReadFormat<uint32_t>(walk.position - 4);
    return walk.isToLocal ? swapped : __builtin_bswap32(swapped);
}

// Members of a structure, or the one of an array's element. `pointers` describes those that are pointers.
void ConvertMembers(Walk& walk, const uint8_t* member, const uint8_t* pointers, Pointees& pointees) {
    for (; *member != FC_END; member++) {
        if (*member == FC_POINTER) {
            ConvertValue(walk, pointers, pointees);
            pointers += 4;
        } else if (*member == FC_EMBEDDED_COMPLEX) {
            ConvertValue(walk, Target(member + 2), pointees);
            member += 3;
        } else if (*member != FC_PAD) {
            Swap(walk, BaseTypeWidths[*member]);
        }
    }
}

void ConvertElements(Walk& walk, const uint8_t* array, uint32_t count, Pointees& pointees) {
    const uint8_t* element = array + (*array == FC_BOGUS_ARRAY ? 12 : 8);
    Skip(walk, array[1] + 1, 0);  // also where there are no elements
    for (uint32_t i = 0; i < count; i++) {
        if (*element == FC_PP)
            ConvertValue(walk, element + 14, pointees);  // every element is the pointer that the layout describes
        else
            ConvertMembers(walk, element, nullptr, pointees);
    }
}

// An array's count stands before the structure that ends with the array.
void ConvertStructure(Walk& walk, const uint8_t* structure, const uint8_t* arrayField, const uint8_t* members,
                      const uint8_t* pointers, Pointees& pointees) {
    bool hasArray = arrayField && ReadFormat<int16_t>(arrayField);
    uint32_t count = hasArray ? ConvertNumber(walk) : 0;
    Skip(walk, structure[1] + 1, 0);
    ConvertMembers(walk, members, pointers, pointees);
    if (hasArray) ConvertElements(walk, Target(arrayField), count, pointees);
}

void ConvertUnion(Walk& walk, const uint8_t* arms, Pointees& pointees) {
    uint32_t choice = ConvertNumber(walk);
    const uint8_t* arm = arms + 4;
    const uint8_t* end = arm + 6 * ReadFormat<uint16_t>(arms + 2);
    while (arm < end && ReadFormat<uint32_t>(arm) != choice) arm += 6;
    if (arm == end) throw BadMessage();
    if (arm[5] == 0x80)
        ConvertValue(walk, arm + 4, pointees);
    else if (ReadFormat<int16_t>(arm + 4))
        ConvertValue(walk, Target(arm + 4), pointees);
}

void ConvertValue(Walk& walk, const uint8_t* entry, Pointees& pointees) {
    switch (*entry) {
        case FC_RP:
        case FC_UP:
        case FC_OP:
            if (ConvertNumber(walk)) pointees.push_back(Pointee(entry));
            break;
        case FC_IP:
            if (ConvertNumber(walk)) pointees.push_back(entry + 1);
            break;
        case FC_CONSTANT_IID: Skip(walk, 1, ReferenceSize); break;
        case FC_USER_MARSHAL: ConvertValue(walk, Target(entry + 8), pointees); break;
        case FC_STRUCT: ConvertStructure(walk, entry, nullptr, entry + 4, nullptr, pointees); break;
        case FC_PSTRUCT:  // always a count and a pointer, which the layout describes
            Swap(walk, 4);
            ConvertValue(walk, entry + 12, pointees);
            break;
        case FC_CSTRUCT: ConvertStructure(walk, entry, entry + 4, entry + 6, nullptr, pointees); break;
        case FC_BOGUS_STRUCT: ConvertStructure(walk, entry, entry + 4, entry + 8, Target(entry + 6), pointees); break;
        case FC_CARRAY:
        case FC_BOGUS_ARRAY: ConvertElements(walk, entry, ConvertNumber(walk), pointees); break;
        case FC_SMFARRAY:  // always of bytes
            Skip(walk, 1, ReadFormat<uint16_t>(entry + 2));
            break;
        case FC_ENCAPSULATED_UNION: ConvertUnion(walk, entry + 2, pointees); break;
        case FC_NON_ENCAPSULATED_UNION: ConvertUnion(walk, Target(entry + 6), pointees); break;
        default: Swap(walk, BaseTypeWidths[*entry]);
    }
}

// Converts a value and then, one after the other, whatever its pointers lead to.
void ConvertWhole(Walk& walk, const uint8_t* entry) {
    if (++walk.depth > MaximumDepth) throw BadMessage();
    Pointees pointees;
    ConvertValue(walk, entry, pointees);
    for (const uint8_t* pointee : pointees) ConvertWhole(walk, pointee);
    walk.depth--;
}

void ConvertParameters(Walk& walk, bool isReply, const uint8_t* procedure, const uint8_t* types) {
    for (;; procedure += 4) {
        bool isResult = *procedure == FC_RETURN_PARAM_BASETYPE;
        bool isBaseType = isResult || *procedure == FC_IN_PARAM_BASETYPE;
        bool isInReply = isResult || *procedure == FC_OUT_PARAM;
        if (isInReply == isReply) {
            const uint8_t* entry = isBaseType ? procedure + 1 : types + ReadFormat<uint16_t>(procedure + 2);
            ConvertWhole(walk, *entry == FC_RP ? Pointee(entry) : entry);
        }
        if (isResult) return;
        if (isBaseType) procedure -= 2;
    }
}

}  // namespace

uint8_t* ConvertMessage(uint8_t* start, uint8_t* end, bool isReply, Conversion conversion,
                        const uint8_t* procedureFormat, const uint8_t* typeFormats) {
    Walk walk{start, end, conversion == Conversion::ToLocal, 0};
    try {
        ConvertParameters(walk, isReply, procedureFormat, typeFormats);
        return walk.position;
    } catch (BadMessage) {
        return nullptr;
    }
}

// Of the foreign representations only the one with the other byte order, and ASCII and IEEE as here, is known.
extern "C" void __stdcall NdrConvert(MIDL_STUB_MESSAGE* message, const uint8_t* procedureFormat) {
    DemandBounds(message);
    if ((message->RpcMsg->DataRepresentation & 0xFFFF) != 0 ||
        !ConvertMessage(message->Buffer, message->BufferEnd, message->IsClient, Conversion::ToLocal, procedureFormat,
                        message->StubDesc->pFormatTypes))
        Raise(RPC_X_BAD_STUB_DATA);
}
