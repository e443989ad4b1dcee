// Holds the two format strings of the built DLL against the parameters that the definitions give every operation.
#include "tests/tables.h"

#include <gtest/gtest.h>
#include <map>

namespace {

using Bytes = std::vector<uint8_t>;

const uint8_t* ProcedureFormats() { return StubOf(Interfaces()[0]).pServerInfo->ProcString; }

// The engine's codes of the values that need no entry in the type format string.
const std::map<std::string, uint8_t> baseTypes = {{"char", 0x02},  {"short", 0x06},  {"long", 0x08},
                                                  {"float", 0x0A}, {"double", 0x0C}, {"enum32", 0x0E}};

// The entry of every other type that is no interface pointer.
const std::map<std::string, int> typeEntries = {
    {"in BSTR", 26},      {"in VARIANT", 1094}, {"in BSTR*", 3850},  {"out short*", 36},
    {"out BSTR*", 40},    {"out double*", 58},  {"out long*", 62},   {"out char*", 66},
    {"out enum32*", 158}, {"out VARIANT*", 1258}, {"out float*", 4216}, {"out LPSAFEARRAY*", 23308},
};

int EntryOf(const Parameter& parameter) {
    if (IsInterfacePointer(parameter)) return parameter.entry;
    return typeEntries.at((parameter.isOut ? "out " : "in ") + parameter.type);
}

Bytes ProcedureEntry(const Operation& operation) {
    Bytes bytes;
    for (const Parameter& parameter : operation.parameters) {
        if (auto base = baseTypes.find(parameter.type); base != baseTypes.end()) {
            bytes.insert(bytes.end(), {0x4E, base->second});
            continue;
        }
        int entry = EntryOf(parameter);
        bytes.insert(bytes.end(), {uint8_t(parameter.isOut ? 0x51 : 0x4D), uint8_t(ArgumentWords(parameter)),
                                   uint8_t(entry), uint8_t(entry >> 8)});
    }
    bytes.insert(bytes.end(), {0x53, 0x08});
    return bytes;
}

TEST(ProcedureFormats, DescribeTheParametersOfEveryOperation) {
    std::map<Bytes, int> entries;  // each stands once, in the order of first use
    int end = 0;
    for (const Interface& interface : Interfaces()) {
        for (const Operation& operation : interface.operations) {
            Bytes expected = ProcedureEntry(operation);
            auto [entry, isNew] = entries.emplace(expected, end);
            if (isNew) end += expected.size();
            const uint8_t* found = ProcedureFormats() + entry->second;
            ASSERT_EQ(Bytes(found, found + expected.size()), expected) << interface.name << " " << operation.number;
        }
    }
    EXPECT_EQ(ProcedureFormats()[end], 0);

    for (const Interface& interface : Interfaces()) {
        const uint16_t* offsets = StubOf(interface).pServerInfo->FmtStringOffset;
        for (int slot = 3; slot < interface.slots; slot++) {
            bool isDelegated = slot < interface.FirstRoutine();
            int expected = isDelegated ? 0xFFFF : entries.at(ProcedureEntry(OperationAt(interface, slot)));
            ASSERT_EQ(offsets[slot], expected) << interface.name << " " << slot;
        }
    }
}

// Where the signed 16-bit distance at a place of the type format string leads.
int Follow(int place) { return place + int16_t(TypeFormats()[place] | TypeFormats()[place + 1] << 8); }

TEST(TypeFormats, DescribeTheAutomationAndBaseTypes) {
    const Bytes string = {0xB4, 0x83, 0, 0, 4, 0, 0, 0}, variant = {0xB4, 0x83, 1, 0, 16, 0, 0, 0},
                array = {0xB4, 0x83, 2, 0, 4, 0, 0, 0};
    const struct {
        int entry;
        Bytes bytes;
        int target;  // of the distance behind the bytes, if there is one
    } cases[] = {
        {0, {0, 0}, 0},
        {2, {0x12, 0}, 16},
        {16, {0x17, 3, 8, 0}, 6},
        {26, string, 2},
        {36, {0x11, 0x0C, 0x06, 0x5C}, 0},
        {40, {0x11, 0x04}, 48},
        {44, {0x13, 0}, 16},
        {48, string, 44},
        {58, {0x11, 0x0C, 0x0C, 0x5C}, 0},
        {62, {0x11, 0x0C, 0x08, 0x5C}, 0},
        {66, {0x11, 0x0C, 0x02, 0x5C}, 0},
        {158, {0x11, 0x0C, 0x0E, 0x5C}, 0},
        {162, {0x12, 0}, 1074},
        {982, {0x1A, 3, 40, 0}, 968},
        {1074, {0x1A, 7, 32, 0, 0, 0}, 0},
        {1094, variant, 162},
        {1258, {0x11, 0x04}, 1266},
        {1262, {0x13, 0}, 1074},
        {1266, variant, 1262},
        {3850, {0x11, 0}, 26},
        {4216, {0x11, 0x0C, 0x0A, 0x5C}, 0},
        {23308, {0x11, 0x04}, 23320},
        {23312, {0x13, 0x10}, 23316},
        {23316, {0x13, 0}, 982},
        {23320, array, 23312},
    };
    for (const auto& [entry, bytes, target] : cases) {
        const uint8_t* found = TypeFormats() + entry;
        EXPECT_EQ(Bytes(found, found + bytes.size()), bytes) << entry;
        if (target) {
            EXPECT_EQ(Follow(entry + bytes.size()), target) << entry;
        }
    }
}

TEST(TypeFormats, NameTheInterfaceOfEveryInterfacePointer) {
    for (const Interface& interface : Interfaces()) {
        for (const Operation& operation : interface.operations) {
            for (const Parameter& parameter : operation.parameters) {
                if (!IsInterfacePointer(parameter)) continue;
                SCOPED_TRACE(interface.name + " " + std::to_string(operation.number) + " " + parameter.type);
                int entry = parameter.entry;
                if (parameter.type.ends_with("**")) {
                    ASSERT_EQ(TypeFormats()[entry], 0x11);
                    ASSERT_EQ(TypeFormats()[entry + 1], parameter.isOut ? 0x14 : 0x10);
                    entry = Follow(entry + 2);
                }
                ASSERT_EQ(TypeFormats()[entry], 0x2F);
                ASSERT_EQ(TypeFormats()[entry + 1], 0x5A);
                IID iid;
                memcpy(&iid, TypeFormats() + entry + 2, sizeof iid);
                ASSERT_EQ(iid, PointedIid(parameter));
            }
        }
    }
}

}  // namespace
