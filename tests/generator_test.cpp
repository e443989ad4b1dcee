// A definition works, or whoever wrote it is told in one line the place, the reason and what to write.
#include "tests/definitions.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

const std::string iid = "521A0B00-61F5-11D2-9E15-00805FCBE839", otherIid = "621A0B00-61F5-11D2-9E15-00805FCBE839";
const std::string interface = "interface A " + iid + " IDispatch\n";

class Generator : public testing::Test {
protected:
    std::string folder = testing::TempDir() + "generator-XXXXXX", path;

    void SetUp() override {
        ASSERT_TRUE(mkdtemp(folder.data()));
        path = folder + "/definitions.txt";
    }
    void TearDown() override { std::filesystem::remove_all(folder); }

    // Returns what the generator says, with the file's path left out. It says nothing where it succeeds.
    std::string Generate(const std::string& definitions) {
        std::ofstream(path) << definitions;
        std::string command = "build/generator/generate " + folder + " generator/automation-types.txt " + path, said;
        FILE* pipe = popen((command + " 2>&1").c_str(), "r");
        for (int character; (character = fgetc(pipe)) != EOF;) said += static_cast<char>(character);
        EXPECT_EQ(pclose(pipe) == 0, said.empty());
        for (size_t place; (place = said.find(path)) != said.npos;) said.erase(place, path.size());
        return said;
    }

    std::string Generated(const char* name) {
        std::ifstream file(folder + "/" + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

// Interfaces of 200 operations, a line each, with the parameters that `make` gives for 0, 1, 2 and so on.
std::string ManyOperations(int count, std::string (*make)(int)) {
    std::string text;
    for (int i = 0; i < count; i++) {
        std::string number = std::to_string(10000000 + i);
        if (i % 200 == 0) text += "interface B" + number + " " + number + iid.substr(8) + " IDispatch\n";
        text += std::to_string(7 + i % 200) + " " + make(i) + "\n";
    }
    return text;
}

std::string NewTypeEntry(int i) { return "out IUnknown** @" + std::to_string(2 + 22 * i); }

std::string NewProcedureEntry(int i) {
    std::string parameters = "in long";
    for (int bit = 0; bit < 14; bit++) parameters += i >> bit & 1 ? "; in char" : "; in short";
    return parameters;
}

TEST_F(Generator, NamesThePlaceAndTheReasonOfAFault) {
    std::string slotsUpTo256 = interface;
    for (int number = 7; number <= 256; number++) slotsUpTo256 += std::to_string(number) + " none\n";

    const std::pair<std::string, std::string> cases[] = {
        {"interface A " + iid, ":1: an interface has a name, an IID and a base: interface NAME IID BASE"},
        {"interface A 521A IDispatch", ":1: '521A' is no IID: write it as 00020400-0000-0000-C000-000000000046"},
        {"interface B " + otherIid + " A\n" + interface, ":1: its base A is not defined before it"},
        {interface + "interface A " + otherIid + " IUnknown", ":2: A is defined already, at :1"},
        {interface + "interface B " + iid + " IUnknown", ":2: A has this IID already, at :1"},
        {"interface BSTR " + iid + " IUnknown", ":1: BSTR is the name of one of the platform's types"},
        {"interface A 00020400-0000-0000-C000-000000000046 IUnknown",
         ":1: this is the IID of IDispatch, which the platform serves"},

        {"7 none", ":1: expected an interface, or an operation of one: its number and its parameters or 'none'"},
        {interface + "8 none", ":2: the next operation of A is number 7, not 8"},
        {interface + "7 in long;",
         ":2: '' is no parameter: write 'in' or 'out', its type and, for an interface, '@' and its entry"},
        {interface + "7 in lnog", ":2: 'in lnog' is of a kind that the library does not carry"},
        {interface + "7 in long @2", ":2: 'in long @2' has no '@': its entry follows from its type"},
        {interface + "7 in A*", ":2: 'in A*' needs its entry in the type format string: '@' and a number"},
        {interface + "7 in B* @2", ":2: B is not defined"},

        {interface + "7 out A** @88", ":2: @88 is no entry of 'out interface**' for A; a new one stands at @2"},
        {interface + "7 in A* @2; out A** @2",
         ":2: @2 is no entry of 'out interface**' for A; a new one stands at @20"},
        {interface + "7 in A* @2; in IUnknown* @2",
         ":2: @2 is no entry of 'in interface*' for IUnknown; a new one stands at @20"},
        {interface + "7 in A** @2", ":2: an 'out A**' of the same interface must stand before it"},
        {interface + "7 out BSTR*", ":2: an 'in BSTR' must stand before the first 'out BSTR*'"},
        {interface + "7 in VARIANT", ":2: the wire form of VARIANT would come to stand at 2, where nothing finds it"},

        {interface + "7 out VARIANT*; out VARIANT*; out VARIANT*; out VARIANT*; in VARIANT; in VARIANT; in VARIANT",
         ":2: A_Op7 takes 33 words, and a stub has room for 32"},
        {slotsUpTo256, ":251: its number would be 256, and can be 255 at most"},
        {ManyOperations(2980, NewTypeEntry),
         ":2995: a parameter's offset in the type format string would be 65540, and can be 65535 at most"},
        {ManyOperations(2049, NewProcedureEntry),
         ":2060: its offset in the procedure format string would be 65536, and can be 65535 at most"},
        {ManyOperations(1490, NewTypeEntry) + interface + "7 out IUnknown** @2; in IUnknown** @32782",
         ":1500: the entry at @6 is out of reach of a 16-bit offset at @32784"},
    };
    for (const auto& [definitions, fault] : cases) EXPECT_EQ(Generate(definitions), fault + "\n");
}

TEST_F(Generator, LeadsAPointerToAnInterfacePointerToItsEntry) {
    const std::pair<const char*, const char*> cases[] = {  // the last entry's bytes
        {"7 out A** @2; in A** @24", "0x11, 0x10, 0xEC, 0xFF"},             // to 6, inside the out-value's entry
        {"7 in A* @2; out A** @20; in A** @24", "0x11, 0x10, 0xE8, 0xFF"},  // to 2, where that entry leads back to
    };
    for (auto [operation, bytes] : cases) {
        EXPECT_EQ(Generate(interface + operation), "");
        EXPECT_NE(Generated("formats.cpp").find(bytes), std::string::npos) << operation;
    }
}

TEST_F(Generator, AndTheTestsReadAnySpacingAlike) {
    EXPECT_EQ(Generate("  # comment\r\n\t" + interface + "\t7 none \r\n \r\n8\tin  long;out A**\t@2\r\n"), "");
    EXPECT_NE(Generated("interfaces.inc").find("(A, DelegatingTables<9>"), std::string::npos);
    std::deque<Interface> read;
    ReadDefinitions(path, read);
    ASSERT_EQ(read.size(), 1u);
    ASSERT_EQ(read[0].slots, 9);
    EXPECT_TRUE(read[0].operations[0].parameters.empty());
    EXPECT_EQ(read[0].operations[1].parameters.at(1).entry, 2);
}

}  // namespace
