// Reading and making text, and telling the author of a file what is wrong in it.
#pragma once
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

namespace generator {

std::string Text(const auto&... pieces) {
    std::ostringstream text;
    (text << ... << pieces);
    return text.str();
}

using Words = std::vector<std::string>;

inline Words WordsOf(const std::string& text) {
    std::istringstream stream(text);
    return {std::istream_iterator<std::string>(stream), {}};
}

inline std::string Join(const Words& words, const char* separator) {
    std::string text;
    for (size_t i = 0; i < words.size(); i++) text += (i ? separator : "") + words[i];
    return text;
}

[[noreturn]] void Refuse(const auto&... reason) { throw std::runtime_error(Text(reason...)); }

// Puts the file and the line before whatever the step refuses.
void At(const std::string& where, auto step) {
    try {
        step();
    } catch (const std::runtime_error& reason) {
        Refuse(where, ": ", reason.what());
    }
}

// Calls read(line, where) for every line of a file.
void ReadLines(const std::string& path, auto read) {
    std::ifstream file(path);
    std::string line;
    for (int number = 1; std::getline(file, line); number++) {
        std::string where = Text(path, ":", number);
        At(where, [&] { read(line, where); });
    }
    if (!file.eof()) Refuse(path, " cannot be read");
}

}  // namespace generator
