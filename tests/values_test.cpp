// Automation values on their way through messages of either byte order, whole and cut.
#include "standin/automation.h"
#include "standin/convert.h"
#include "standin/counts.h"
#include "standin/exceptions.h"
#include "standin/format.h"
#include "standin/runtime.h"
#include "tests/tables.h"
#include <gtest/gtest.h>
#include <vector>

namespace {

constexpr uint16_t StringEntry = 26, VariantEntry = 1094, ArrayEntry = 23320;  // in the type format string
constexpr uint16_t VariantArms = 178, VariantArmsEnd = 460;
constexpr uint16_t VT_RECORD = 36, VT_VECTOR = 0x1000;

const MIDL_STUB_DESC* Descriptor() { return File().pStubVtblList[0]->pServerInfo->pStubDesc; }

struct Object : Unknown {
    uint32_t references = 1;

    HRESULT __stdcall QueryInterface(const IID&, void** pointer) override {
        AddRef();
        *pointer = this;
        return S_OK;
    }
    uint32_t __stdcall AddRef() override { return ++references; }
    uint32_t __stdcall Release() override { return --references; }
};
Object object;

void MakeSample(uint16_t type, void* value) {
    if (type & VT_ARRAY) {
        SAFEARRAY* array = MakeArray(type & ~VT_ARRAY, {{3, 1}, {2, -1}});
        for (uint32_t i = 0; i < array->elementCount; i++)
            MakeSample(array->elementType, array->Element(i));
        *static_cast<SAFEARRAY**>(value) = array;
    } else if (type == VT_BSTR) {
        *static_cast<BSTR*>(value) = MakeString("odd", 3);
    } else if (type == VT_VARIANT) {
        *static_cast<VARIANT*>(value) = MakeVariant(VT_BSTR, MakeString(u"inside"));
    } else if (type == VT_UNKNOWN || type == VT_DISPATCH) {
        object.AddRef();
        *static_cast<IUnknown**>(value) = object;
    } else {
        memcpy(value, "\x81\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x10", ValueWidth(type));
    }
}

VARIANT SampleVariant(uint16_t vt) {
    VARIANT variant{};
    uint16_t type = vt & ~VT_BYREF;
    if (vt & VT_BYREF)
        MakeSample(type, variant.byref = NdrOleAllocate(ValueWidth(type)));
    else if (vt == VT_DECIMAL)
        MakeSample(type, &variant);
    else
        MakeSample(type, &variant.byref);
    variant.vt = vt;
    return variant;
}

// One of every type that the variant's description lists, with all kinds of arrays, and the null and empty values.
std::vector<VARIANT> Variants() {
    std::vector<VARIANT> variants = {
        MakeVariant(VT_BSTR),
        MakeVariant(VT_UNKNOWN),
        MakeVariant(VT_DISPATCH),
        MakeVariant(VT_ARRAY | VT_I4),
        MakeVariant(VT_BYREF | VT_I4),
        MakeVariant(VT_BSTR, MakeString(u"")),
        MakeVariant(VT_ARRAY | VT_I2, MakeArray(VT_I2, {{0, 0}})),
    };
    for (uint16_t arm = VariantArms; arm < VariantArmsEnd; arm += 6) {
        uint16_t vt = ReadFormat<uint16_t>(Descriptor()->pFormatTypes + arm);
        if (vt & VT_ARRAY) {
            for (uint16_t elementType : {VT_UI1, VT_BOOL, VT_R4, VT_DATE, VT_BSTR, VT_UNKNOWN, VT_DISPATCH, VT_VARIANT})
                variants.push_back(SampleVariant(vt | elementType));
        } else if ((vt & ~VT_BYREF) != VT_RECORD) {
            variants.push_back(SampleVariant(vt));
        }
    }
    return variants;
}

// A request that holds a single value.
struct Request {
    uint8_t procedure[6];
    const uint8_t* entry;
    RPC_MESSAGE rpcMessage{};
    MIDL_STUB_MESSAGE message{};

    explicit Request(uint16_t offset)
        : procedure{FC_IN_PARAM, 1, uint8_t(offset), uint8_t(offset >> 8), FC_RETURN_PARAM_BASETYPE, 8},
          entry(Descriptor()->pFormatTypes + offset) {
        message.RpcMsg = &rpcMessage;
        message.StubDesc = Descriptor();
    }
    ~Request() { FreeBuffer(message.BufferStart); }

    uint32_t Length() { return message.BufferEnd - message.BufferStart; }

    void Write(void* value) {
        NdrUserMarshalBufferSize(&message, value, entry);
        message.Buffer = message.BufferStart = rpcMessage.Buffer = NewBuffer(message.BufferLength);
        NdrUserMarshalMarshall(&message, value, entry);
        message.BufferEnd = message.Buffer;
        EXPECT_LE(Length(), message.BufferLength);
    }

    void MakeForeign() {
        EXPECT_EQ(ConvertMessage(message.BufferStart, message.BufferEnd, false, Conversion::ToForeign, procedure,
                                 Descriptor()->pFormatTypes), message.BufferEnd);
    }

    // Returns the exception's code. Like a stub, leaves what has arrived in `value`.
    uint32_t Read(void* value, bool isForeign) {
        return Guarded([&] {
            message.Buffer = message.BufferStart;
            if (isForeign)
                NdrConvert(&message, procedure);
            NdrUserMarshalUnmarshall(&message, &value, entry, 0);
        });
    }
};

class Values : public testing::Test {
protected:
    void SetUp() override {
        PrepareThread();
        outstanding = counts.Outstanding();
    }
    void TearDown() override {
        EXPECT_EQ(counts.Outstanding(), outstanding);
        EXPECT_EQ(object.references, 1u);
    }
    int32_t outstanding;
};

TEST_F(Values, ArriveFromAPeerWithTheOtherByteOrder) {
    for (VARIANT& variant : Variants()) {
        SCOPED_TRACE(variant.vt);
        Request request(VariantEntry);
        request.Write(&variant);
        std::vector<uint8_t> local(request.message.BufferStart, request.message.BufferEnd);
        request.MakeForeign();
        VARIANT arrived{};
        EXPECT_EQ(request.Read(&arrived, true), 0u);
        EXPECT_TRUE(SameValue(VT_VARIANT, &variant, &arrived));
        EXPECT_TRUE(std::equal(local.begin(), local.end(), request.message.BufferStart));
        FreeValue(VT_VARIANT, &arrived);
        FreeValue(VT_VARIANT, &variant);
    }
}

// The bytes as the platform lays them out, so that a fault common to writing and reading shows.
TEST_F(Values, HaveThePlatformsForm) {
    uint8_t string[] = {0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 2, 0x62, 0x61, 0, 0x63};
    uint8_t variant[] = {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0,
                         0, 0, 0, 5, 0, 0, 0, 0, 0x3F, 0xF8, 0, 0, 0, 0, 0, 0};
    auto read = [](uint16_t entry, const auto& bytes, void* value) {
        Request request(entry);
        request.message.BufferStart = NewBuffer(sizeof bytes);
        request.message.BufferEnd = request.message.BufferStart + sizeof bytes;
        memcpy(request.message.BufferStart, bytes, sizeof bytes);
        EXPECT_EQ(request.Read(value, true), 0u);
    };
    BSTR arrivedString = nullptr;
    read(StringEntry, string, &arrivedString);
    ASSERT_EQ(StringLength(arrivedString), 3u);
    EXPECT_EQ(memcmp(arrivedString, "abc", 3), 0);
    FreeValue(VT_BSTR, &arrivedString);

    VARIANT arrived{};
    read(VariantEntry, variant, &arrived);
    double number;
    memcpy(&number, &arrived.byref, sizeof number);
    EXPECT_EQ(arrived.vt, VT_R8);
    EXPECT_EQ(number, 1.5);
}

TEST_F(Values, LeaveNothingBehindWhenTheMessageIsCut) {
    for (VARIANT& variant : Variants()) {
        SCOPED_TRACE(variant.vt);
        for (bool isForeign : {false, true}) {
            uint32_t length = 0;
            do {
                Request request(VariantEntry);
                request.Write(&variant);
                if (isForeign)
                    request.MakeForeign();
                if (length == request.Length())
                    break;
                request.message.BufferEnd = request.message.BufferStart + length;
                VARIANT arrived{};
                EXPECT_EQ(request.Read(&arrived, isForeign), RPC_X_BAD_STUB_DATA) << length;
                FreeValue(VT_VARIANT, &arrived);
            } while (++length);
        }
        FreeValue(VT_VARIANT, &variant);
    }
}

TEST_F(Values, ArraysTravelOnTheirOwn) {
    SAFEARRAY* array;
    MakeSample(VT_ARRAY | VT_VARIANT, &array);
    for (SAFEARRAY* sent : {array, static_cast<SAFEARRAY*>(nullptr)}) {
        Request request(ArrayEntry);
        request.Write(&sent);
        request.MakeForeign();
        SAFEARRAY* arrived = nullptr;
        EXPECT_EQ(request.Read(&arrived, true), 0u);
        EXPECT_TRUE(SameValue(VT_ARRAY, &sent, &arrived));
        FreeValue(VT_ARRAY, &arrived);
    }
    FreeValue(VT_ARRAY, &array);
}

TEST_F(Values, OfUnlistedTypesAreRefused) {
    constexpr uint32_t DISP_E_BADVARTYPE = 0x80020008;
    for (uint16_t vt : {uint16_t(VT_VARIANT), uint16_t(VT_BYREF), uint16_t(VT_ARRAY), uint16_t(VT_VECTOR | VT_I4)}) {
        VARIANT variant = MakeVariant(vt);
        Request request(VariantEntry);
        EXPECT_EQ(Guarded([&] { NdrUserMarshalBufferSize(&request.message, &variant, request.entry); }),
                  DISP_E_BADVARTYPE) << vt;
    }
}

// Behind one another, variants would lead the reader to the end of its stack.
TEST_F(Values, NestedWithoutEndAreRefused) {
    VARIANT outermost = MakeVariant(VT_I4);
    for (int i = 0; i < 1000; i++) {
        auto inner = static_cast<VARIANT*>(NdrOleAllocate(sizeof(VARIANT)));
        *inner = outermost;
        outermost = MakeVariant(VT_BYREF | VT_VARIANT, inner);
    }
    for (bool isForeign : {false, true}) {
        Request request(VariantEntry);
        request.Write(&outermost);
        VARIANT arrived{};
        EXPECT_EQ(request.Read(&arrived, isForeign), RPC_X_BAD_STUB_DATA);
        FreeValue(VT_VARIANT, &arrived);
    }
    FreeValue(VT_VARIANT, &outermost);
}

}
