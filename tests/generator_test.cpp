// What the generator tells whoever wrote a wrong definition: one line with the place, the reason and what to write.
#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

std::string Output(const std::string& command) {
    std::string output;
    FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    for (int character; (character = fgetc(pipe)) != EOF;) output += static_cast<char>(character);
    EXPECT_NE(pclose(pipe), 0);
    return output;
}

TEST(Generator, NamesThePlaceAndTheReasonOfAFault) {
    std::string path = testing::TempDir() + "definitions-" + std::to_string(getpid());
    std::string interface = "interface A 521A0B00-61F5-11D2-9E15-00805FCBE839 IDispatch\n";
    const std::pair<std::string, const char*> cases[] = {
        {interface + "  8 none\n", "2: the next operation of A is number 7, not 8"},
        {interface + "  7 out A** @88\n", "2: @88 is no entry of 'out interface**' for A; a new one stands at @2"},
        {interface + "  7 in lnog\n", "2: 'in lnog' is of a kind that the library does not carry"},
    };
    for (const auto& [definitions, fault] : cases) {
        std::ofstream(path) << definitions;
        EXPECT_EQ(Output("python3 generator/generate.py " + path + "-output " + path), path + ":" + fault + "\n");
    }
    unlink(path.c_str());
}

}  // namespace
