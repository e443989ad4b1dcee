// Strings, variants and arrays of the automation library, and their forms in a message.
#include "standin/automation.h"
#include "standin/counts.h"
#include "standin/references.h"
#include "standin/runtime.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace {

// Tells a null string from an empty one: both have 0 characters in a message, but the empty one
// has length 0.
constexpr uint32_t NullStringLength = 0xFFFFFFFF;
constexpr uint32_t MaximumNesting = 32;  // of variants in variants, against messages made to exhaust the stack

// By VARTYPE, from VT_EMPTY to VT_UINT.
constexpr uint8_t ValueWidths[] = {0, 0, 2, 4, 4, 8, 8, 8, 4, 4, 4, 2, 16, 4, 16, 0, 1, 1, 2, 4, 8, 8, 4, 4};

bool IsObject(uint16_t type) { return type == VT_UNKNOWN || type == VT_DISPATCH; }

// Plain values stand in a message as in memory; all others stand behind a pointer.
bool IsPlain(uint16_t type) { return !(type & VT_ARRAY) && type != VT_BSTR && type != VT_VARIANT && !IsObject(type); }

// Types of width 0 are unknown or have no value. The exclusion of decimals also keeps ElementForm
// within its table, which ends at width 8.
bool CanBeElement(uint16_t type) { return !(type & VT_ARRAY) && type != VT_DECIMAL && ValueWidth(type); }

// What chooses the form of a variant's value, and of an array's elements.
uint32_t VariantForm(uint16_t vt) { return vt & VT_ARRAY ? vt & (VT_ARRAY | VT_BYREF) : vt; }

// Plain elements are described by width alone: VT_R8 has 8 bytes and gives VT_I8, VT_BOOL has 2
// and gives VT_I2. Others keep their type, because each is written in its own way.
uint32_t ElementForm(uint16_t type) {
    constexpr uint8_t formsByWidth[] = {0, VT_I1, VT_I2, 0, VT_I4, 0, 0, 0, VT_I8};
    return IsPlain(type) ? formsByWidth[ValueWidth(type)] : type;
}

// Zeros matter: if reading fails before the place is filled, FreeValue finds null pointers or an
// empty variant there.
void* ZeroedPlace(uint32_t width) { return memset(NdrOleAllocate(width), 0, width); }

// Header, bounds and elements share one block, so a single free releases them. Elements start as
// zeros, which lets a partly filled array be freed like a complete one.
SAFEARRAY* AllocateArray(uint16_t elementType, uint32_t count, const SAFEARRAYBOUND* bounds, uint16_t dimensions) {
    size_t boundsSize = dimensions * sizeof *bounds;
    // With VT_I4 and bounds of 2 and 3, the header is followed by 16 bytes of bounds and 6 * 4 =
    // 24 of elements.
    auto array = static_cast<SAFEARRAY*>(calloc(1, sizeof(SAFEARRAY) + boundsSize + count * ValueWidth(elementType)));
    array->cDims = dimensions;
    array->elementType = elementType;
    array->elementCount = count;
    memcpy(array->rgsabound, bounds, boundsSize);
    counts.arrays++;
    return array;
}

// ---- Writing

// Sizing takes the same steps as writing, and only moves on.
struct Writer {
    MIDL_STUB_MESSAGE* message;
    // An offset while sizing and an address while writing. Both passes give the same padding only
    // if offset and address agree modulo 8.
    uintptr_t position;
    bool isSizing;

    // From position 5, a number of 4 bytes is aligned to 8 and leaves the position at 12.
    void PutBytes(const void* bytes, uint32_t width, uint32_t alignment) {
        position = AlignUp(position, alignment);
        if (!isSizing) memcpy(reinterpret_cast<void*>(position), bytes, width);
        position += width;
    }

    template <typename Number>
    void Put(Number number) {
        // The argument's type decides both width and alignment, so a changed type or suffix at a
        // call changes the message.
        PutBytes(&number, sizeof number, sizeof number);
    }
};

void WritePointee(Writer&, uint16_t type, const void* value);

// Values with pointers go in two rounds, first the marks of all, then what stands behind them, and
// ReadValues relies on that order.
void WriteValues(Writer& writer, uint16_t type, const void* values, uint32_t count) {
    uint32_t width = ValueWidth(type);
    // Alignment stops at 8, so a decimal of 16 bytes is aligned to 8.
    if (IsPlain(type)) return writer.PutBytes(values, count * width, std::min(width, 8u));
    // Only a null object is marked 0. Null strings and arrays are marked 1, because their own
    // forms say that they are null.
    for (uint32_t i = 0; i < count; i++)
        writer.Put(IsObject(type) && !static_cast<IUnknown* const*>(values)[i] ? 0u : 1u);
    for (uint32_t i = 0; i < count; i++) WritePointee(writer, type, static_cast<const uint8_t*>(values) + i * width);
}

void WriteString(Writer& writer, BSTR string) {
    // Rounds up to whole characters: 5 bytes give 3, and the sixth byte sent is the zero that
    // MakeString keeps behind the text.
    uint32_t characters = (StringLength(string) + 1) / 2;
    writer.Put(characters);
    writer.Put(string ? StringLength(string) : NullStringLength);
    writer.Put(characters);
    if (string) writer.PutBytes(string, characters * 2, 2);
}

void WriteObject(Writer& writer, const IID& iid, IUnknown* object) {
    if (!object) return;
    auto place = reinterpret_cast<uint8_t*>(writer.position);
    // While sizing, the position is no address, so nothing may be written through `place`; the
    // fixed ReferenceSize is enough.
    if (!writer.isSizing) RaiseFailure(WriteReference(writer.message->RpcMsg->Buffer, place, iid, object));
    writer.position += ReferenceSize;
}

void WriteArray(Writer& writer, SAFEARRAY* array) {
    writer.Put(array ? 1u : 0u);
    if (!array) return;
    // Sizing comes through here too, so an unsuitable type is refused before a byte is written.
    if (!CanBeElement(array->elementType)) Raise(DISP_E_BADVARTYPE);
    // The number of dimensions goes twice: in 32 bits as the length of the bounds that close the
    // header, then in 16 bits as the header's own field.
    writer.Put<uint32_t>(array->cDims);
    writer.Put(array->cDims);
    writer.Put(array->elementType);
    writer.Put(ValueWidth(array->elementType));
    writer.Put(0u);  // locks
    writer.Put(ElementForm(array->elementType));
    writer.Put(array->elementCount);
    // Stands for the pointer to the elements. It is nonzero even for an array of none, and
    // ReadArray insists on that.
    writer.Put(1u);
    writer.PutBytes(array->rgsabound, array->cDims * sizeof(SAFEARRAYBOUND), 4);
    // The length that precedes the elements behind that pointer, equal to the count in the header.
    writer.Put(array->elementCount);
    WriteValues(writer, array->elementType, array->Element(0), array->elementCount);
}

void WriteVariant(Writer& writer, const VARIANT& variant) {
    if (!CanTravel(variant.vt)) Raise(DISP_E_BADVARTYPE);
    writer.Put(uint64_t{0});  // its size and a reserved word, which nobody reads
    // The type and the three words after it. For a decimal those words belong to the number, which
    // is written again in full below.
    writer.PutBytes(&variant, 8, 2);
    // For an array of VT_I4 this is VT_ARRAY alone, as the array states its element type itself.
    writer.Put(VariantForm(variant.vt));
    if (variant.vt & VT_BYREF) writer.Put(variant.byref ? 1u : 0u);
    // VT_EMPTY and VT_NULL end here, and so does a null reference. The reference flag is dropped
    // because the value behind it has the same form as one held directly.
    if (variant.vt > VT_NULL && ValueOf(variant)) WriteValues(writer, variant.vt & ~VT_BYREF, ValueOf(variant), 1);
}

// `value` is the address of the string, array or object pointer, hence the second step through it;
// a variant stands at the address itself.
void WritePointee(Writer& writer, uint16_t type, const void* value) {
    // Has to come first, since an array's type also carries its element type and would match none
    // of the comparisons below.
    if (type & VT_ARRAY)
        WriteArray(writer, *static_cast<SAFEARRAY* const*>(value));
    else if (type == VT_BSTR)
        WriteString(writer, *static_cast<const BSTR*>(value));
    else if (type == VT_VARIANT)
        WriteVariant(writer, *static_cast<const VARIANT*>(value));
    else
        WriteObject(writer, type == VT_UNKNOWN ? IID_IUnknown : IID_IDispatch, *static_cast<IUnknown* const*>(value));
}

// ---- Reading: whatever is allocated is tied to the value before more is read, so that a failure leaves it to free.

void ReadPointee(MIDL_STUB_MESSAGE*, uint16_t type, void* value, uint32_t nesting);

void Require(bool isSound) {
    if (!isSound) Raise(RPC_X_BAD_STUB_DATA);
}

void ReadValues(MIDL_STUB_MESSAGE* message, uint16_t type, void* values, uint32_t count, uint32_t nesting) {
    uint32_t width = ValueWidth(type);
    if (IsPlain(type)) {
        // The product is taken in 64 bits, as 0x20000000 values of 8 bytes would come to 0 in 32.
        memcpy(values, Take(message, std::min(width, 8u), uint64_t{count} * width), count * width);
        return;
    }
    // All marks are taken before the first pointee, as they were written. The pointer stays good
    // while reading moves on, because it leads into the buffer.
    auto referents = reinterpret_cast<const uint32_t*>(Take(message, 4, uint64_t{count} * 4));
    for (uint32_t i = 0; i < count; i++)
        if (referents[i]) ReadPointee(message, type, static_cast<uint8_t*>(values) + i * width, nesting);
}

void ReadString(MIDL_STUB_MESSAGE* message, BSTR* string) {
    uint32_t characters = TakeNumber<uint32_t>(message);
    uint32_t length = TakeNumber<uint32_t>(message);
    bool isNull = length == NullStringLength;
    // Ties the bytes taken to the bytes copied: length 5 requires 3 characters, so 6 bytes are
    // taken and MakeString copies 5. Without this a large length would copy from beyond them.
    Require(TakeNumber<uint32_t>(message) == characters && characters == (isNull ? 0 : length / 2 + length % 2));
    const uint8_t* bytes = Take(message, 2, uint64_t{characters} * 2);
    *string = isNull ? nullptr : MakeString(bytes, length);
}

void ReadArray(MIDL_STUB_MESSAGE* message, uint16_t type, SAFEARRAY** array, uint32_t nesting) {
    // A null array leaves the destination untouched, so it must hold null beforehand.
    if (!TakeNumber<uint32_t>(message)) return;
    uint32_t boundCount = TakeNumber<uint32_t>(message);
    uint16_t dimensions = TakeNumber<uint16_t>(message);
    uint16_t elementType = TakeNumber<uint16_t>(message);
    Require(dimensions && boundCount == dimensions && CanBeElement(elementType));
    // Plain VT_ARRAY comes from a parameter that accepts any elements. Inside a variant the type
    // names them, and the array has to agree.
    Require(type == VT_ARRAY || type == (VT_ARRAY | elementType));
    // Skipped without a check, because the width is derived from the element type here.
    Take(message, 4, 8);  // the elements' width and the locks
    Require(TakeNumber<uint32_t>(message) == ElementForm(elementType));
    uint32_t count = TakeNumber<uint32_t>(message);
    Require(TakeNumber<uint32_t>(message) != 0);
    auto bounds = reinterpret_cast<const SAFEARRAYBOUND*>(Take(message, 4, dimensions * sizeof(SAFEARRAYBOUND)));
    uint64_t product = 1;
    // The cap keeps the product within 64 bits however many bounds follow. At 2^32 it can't equal
    // a 32-bit count, so bounds of 65536 and 65536 are refused.
    for (uint32_t i = 0; i < dimensions; i++) product = std::min(product * bounds[i].cElements, uint64_t{1} << 32);
    Require(product == count && TakeNumber<uint32_t>(message) == count);
    // Each element takes at least one byte of the message. A count above the bytes left is
    // therefore false, and is refused before memory is allocated for it.
    Require(count <= static_cast<uint32_t>(message->BufferEnd - message->Buffer));
    *array = AllocateArray(elementType, count, bounds, dimensions);
    // The array already hangs on its owner, so a failure among the elements leaves it reachable
    // for FreeValue.
    ReadValues(message, elementType, (*array)->Element(0), count, nesting);
}

void ReadVariant(MIDL_STUB_MESSAGE* message, VARIANT* variant, uint32_t nesting) {
    // The outermost variant has nesting 0, so 31 is the deepest accepted. Arrays pass the number
    // on unchanged, because they nest only through variants.
    Require(nesting < MaximumNesting);
    Take(message, 8, 8);
    // The last 8 bytes stay zero, so when this is stored the variant has a checked type and no
    // stray pointer, and can be freed from then on.
    VARIANT head{};
    memcpy(&head, Take(message, 2, 8), 8);
    Require(CanTravel(head.vt) && TakeNumber<uint32_t>(message) == VariantForm(head.vt));
    *variant = head;
    uint16_t type = head.vt & ~VT_BYREF;
    // The place is attached before its content is read. A mark of 0 leaves byref null, and ValueOf
    // then stops the next step.
    if (head.vt & VT_BYREF && TakeNumber<uint32_t>(message)) variant->byref = ZeroedPlace(ValueWidth(type));
    if (head.vt > VT_NULL && ValueOf(*variant)) ReadValues(message, type, ValueOf(*variant), 1, nesting + 1);
    // FreeValue chooses by this field, so it must be the type that was checked above, not two
    // bytes from inside the number.
    variant->vt = head.vt;  // which a decimal has overwritten
}

void ReadPointee(MIDL_STUB_MESSAGE* message, uint16_t type, void* value, uint32_t nesting) {
    if (type & VT_ARRAY) return ReadArray(message, type, static_cast<SAFEARRAY**>(value), nesting);
    if (type == VT_BSTR) return ReadString(message, static_cast<BSTR*>(value));
    if (type == VT_VARIANT) return ReadVariant(message, static_cast<VARIANT*>(value), nesting);
    const IID& iid = type == VT_UNKNOWN ? IID_IUnknown : IID_IDispatch;
    // Taken with alignment 1, because WriteObject adds no padding before a reference.
    RaiseFailure(ReadReference(Take(message, 1, ReferenceSize), iid, static_cast<void**>(value)));
}

// ---- The user-marshal routines: the engine has dealt with the pointer before the value

// The flags are the message's own field.
MIDL_STUB_MESSAGE* MessageOf(uint32_t* flags) {
    // Works only for flags that lie inside a stub message: going back 116 bytes from anything else
    // gives no message.
    constexpr size_t place = offsetof(MIDL_STUB_MESSAGE, dwDestContext);
    return reinterpret_cast<MIDL_STUB_MESSAGE*>(reinterpret_cast<uint8_t*>(flags) - place);
}

uint32_t UserSize(uint32_t* flags, uint32_t size, uint16_t type, void* value) {
    // Starts from the size so far, so padding counts: a null string at size 6 is aligned to 8 and
    // its three numbers bring the result to 20.
    Writer writer{MessageOf(flags), size, true};
    WritePointee(writer, type, value);
    return writer.position;
}

uint8_t* UserMarshal(uint32_t* flags, uint8_t* buffer, uint16_t type, void* value) {
    Writer writer{MessageOf(flags), reinterpret_cast<uintptr_t>(buffer), false};
    WritePointee(writer, type, value);
    return reinterpret_cast<uint8_t*>(writer.position);
}

uint8_t* UserUnmarshal(uint32_t* flags, uint8_t* buffer, uint16_t type, void* value) {
    MIDL_STUB_MESSAGE* message = MessageOf(flags);
    // The reading functions advance the message's own position, so it is set to the engine's
    // buffer first and handed back afterwards.
    message->Buffer = buffer;
    ReadPointee(message, type, value, 0);
    return message->Buffer;
}

}  // namespace

BSTR MakeString(const void* bytes, uint32_t length) {
    // For 5 bytes, one zero completes the third character and two make the null character.
    constexpr uint32_t terminator = 3;  // the last byte of an odd length has a whole null character behind it too
    // The block begins with the length, and the string points 4 bytes into it. StringLength and
    // FreeValue count on that place.
    auto memory = static_cast<uint32_t*>(calloc(1, sizeof length + length + terminator));
    *memory = length;
    memcpy(memory + 1, bytes, length);
    counts.strings++;
    return reinterpret_cast<BSTR>(memory + 1);
}

// The length is in bytes, two for each character, so null characters within the text are kept.
BSTR MakeString(std::u16string_view text) { return MakeString(text.data(), text.size() * 2); }

// Gives 0 for a null string as well as an empty one; where the difference matters, callers test
// the pointer.
uint32_t StringLength(BSTR string) { return string ? reinterpret_cast<uint32_t*>(string)[-1] : 0; }

// The elements begin as zeros, that is, as null pointers or empty variants. A bound of 0 gives an
// array without elements.
SAFEARRAY* MakeArray(uint16_t elementType, std::initializer_list<SAFEARRAYBOUND> bounds) {
    uint32_t count = 1;
    for (SAFEARRAYBOUND bound : bounds) count *= bound.cElements;
    return AllocateArray(elementType, count, bounds.begin(), bounds.size());
}

uint32_t ValueWidth(uint16_t type) {
    if (type & VT_ARRAY) return sizeof(SAFEARRAY*);
    // Unknown types get width 0, which CanTravel and CanBeElement take as a refusal.
    return type < std::size(ValueWidths) ? ValueWidths[type] : 0;
}

bool CanTravel(uint16_t vt) {
    uint16_t type = vt & ~VT_BYREF;
    if (type & VT_ARRAY) return CanBeElement(type & ~VT_ARRAY);
    // A variant directly inside a variant is refused, but one by reference is accepted. VT_EMPTY
    // and VT_NULL pass only without the reference flag, since a reference to them has width 0.
    return vt <= VT_NULL || (vt != VT_VARIANT && ValueWidth(type));
}

// A decimal fills the whole variant, except that its first two bytes hold the type.
void* ValueOf(const VARIANT& variant) {
    // Null only for a null reference. An empty variant still gets an address, so the message code
    // also checks for a type above VT_NULL.
    if (variant.vt & VT_BYREF) return variant.byref;
    return const_cast<void*>(variant.vt == VT_DECIMAL ? static_cast<const void*>(&variant) : &variant.value);
}

void CopyValue(uint16_t type, const void* from, void* to) {
    // The bytes go first, then pointers that need their own copy are replaced. Until then both
    // values point to the same things.
    memcpy(to, from, ValueWidth(type));
    if (type == VT_VARIANT) {
        auto& variant = *static_cast<const VARIANT*>(from);
        auto& copy = *static_cast<VARIANT*>(to);
        uint16_t valueType = variant.vt & ~VT_BYREF;
        // The copied bytes still hold the source's reference; without a new place, freeing one
        // variant would take the other's value.
        if (variant.vt & VT_BYREF && variant.byref) copy.byref = ZeroedPlace(ValueWidth(valueType));
        if (ValueOf(variant)) CopyValue(valueType, ValueOf(variant), ValueOf(copy));
    } else if (IsPlain(type) || !*static_cast<void* const*>(from)) {
        return;
    } else if (type & VT_ARRAY) {
        SAFEARRAY* array = *static_cast<SAFEARRAY* const*>(from);
        SAFEARRAY* copy = AllocateArray(array->elementType, array->elementCount, array->rgsabound, array->cDims);
        for (uint32_t i = 0; i < array->elementCount; i++)
            CopyValue(array->elementType, array->Element(i), copy->Element(i));
        *static_cast<SAFEARRAY**>(to) = copy;
    } else if (type == VT_BSTR) {
        BSTR string = *static_cast<const BSTR*>(from);
        *static_cast<BSTR*>(to) = MakeString(string, StringLength(string));
    } else {
        // An object isn't duplicated: both values point to it, and the added reference pays for
        // the later Release.
        AddRef(*static_cast<IUnknown* const*>(from));
    }
}

bool SameValue(uint16_t type, const void* one, const void* other) {
    // Variants aren't compared as bytes, because their reserved words and the unused part of a
    // short value may differ.
    if (type == VT_VARIANT) {
        auto& variant = *static_cast<const VARIANT*>(one);
        const void* value = ValueOf(variant);
        const void* otherValue = ValueOf(*static_cast<const VARIANT*>(other));
        // Two null references of one type are the same, while a null and a set one are not.
        return variant.vt == static_cast<const VARIANT*>(other)->vt && !value == !otherValue &&
               (!value || SameValue(variant.vt & ~VT_BYREF, value, otherValue));
    }
    // Settles plain values, equal pointers and two nulls. Floating-point numbers are compared by
    // bits, so 0.0 and -0.0 differ.
    if (memcmp(one, other, ValueWidth(type)) == 0) return true;
    if (IsPlain(type) || IsObject(type) || !*static_cast<void* const*>(one) || !*static_cast<void* const*>(other))
        return false;
    if (type == VT_BSTR) {
        BSTR string = *static_cast<const BSTR*>(one), otherString = *static_cast<const BSTR*>(other);
        // The lengths come first, so that the comparison can't run past the shorter string.
        return StringLength(string) == StringLength(otherString) && !memcmp(string, otherString, StringLength(string));
    }
    SAFEARRAY* array = *static_cast<SAFEARRAY* const*>(one);
    SAFEARRAY* otherArray = *static_cast<SAFEARRAY* const*>(other);
    // Lower bounds count too: arrays with equal elements but different first indexes are not the
    // same.
    if (array->elementType != otherArray->elementType || array->cDims != otherArray->cDims ||
        memcmp(array->rgsabound, otherArray->rgsabound, array->cDims * sizeof(SAFEARRAYBOUND)))
        return false;
    for (uint32_t i = 0; i < array->elementCount; i++)
        if (!SameValue(array->elementType, array->Element(i), otherArray->Element(i))) return false;
    return true;
}

void FreeValue(uint16_t type, void* value) {
    if (type == VT_VARIANT) {
        auto& variant = *static_cast<VARIANT*>(value);
        // What the value owns goes before the place that holds it, since the place contains the
        // pointers.
        if (ValueOf(variant)) FreeValue(variant.vt & ~VT_BYREF, ValueOf(variant));
        if (variant.vt & VT_BYREF) NdrOleFree(variant.byref);
    } else if (IsPlain(type) || !*static_cast<void**>(value)) {
        // nothing behind it
    } else if (type & VT_ARRAY) {
        SAFEARRAY* array = *static_cast<SAFEARRAY**>(value);
        // Each element gives up its strings, objects or nested values before the block that stores
        // them disappears.
        for (uint32_t i = 0; i < array->elementCount; i++) FreeValue(array->elementType, array->Element(i));
        free(array);
        counts.arrays--;
    } else if (type == VT_BSTR) {
        // Steps back over the length to the address that calloc returned.
        free(*static_cast<uint32_t**>(value) - 1);
        counts.strings--;
    } else {
        Release(*static_cast<IUnknown**>(value));
    }
    // Leaves null or an empty variant, so freeing the same place again does nothing.
    memset(value, 0, ValueWidth(type));
}

// The twelve routines that the library names in its user-marshal table.
#define USER_MARSHAL_ROUTINES(Name, type)                                                    \
    uint32_t __stdcall Name##_UserSize(uint32_t* flags, uint32_t size, void* value) {        \
        return UserSize(flags, size, type, value);                                           \
    }                                                                                        \
    uint8_t* __stdcall Name##_UserMarshal(uint32_t* flags, uint8_t* buffer, void* value) {   \
        return UserMarshal(flags, buffer, type, value);                                      \
    }                                                                                        \
    uint8_t* __stdcall Name##_UserUnmarshal(uint32_t* flags, uint8_t* buffer, void* value) { \
        return UserUnmarshal(flags, buffer, type, value);                                    \
    }                                                                                        \
    void __stdcall Name##_UserFree(uint32_t*, void* value) { FreeValue(type, value); }

extern "C" {
// Each type selects the branch of the shared functions. LPSAFEARRAY names no element type, so
// ReadArray accepts whichever the message gives, if it can be an element.
USER_MARSHAL_ROUTINES(BSTR, VT_BSTR)
USER_MARSHAL_ROUTINES(VARIANT, VT_VARIANT)
USER_MARSHAL_ROUTINES(LPSAFEARRAY, VT_ARRAY)
}
