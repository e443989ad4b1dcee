// What the generator knows of the library, and its steps: each fills in what the next one reads.
#pragma once
#include "frame/operation.h"
#include "generator/text.h"

#include <array>
#include <deque>
#include <map>

// The frame has an Operation and a Parameter too: what is left of these in the DLL.
namespace generator {

using Bytes = std::vector<uint8_t>;
using Iid = std::array<uint8_t, 16>;  // as in memory, which is how the library's lists are sorted

// A way to pass a parameter: a row of the table in definitions.cpp.
struct Form {
    const char* name;
    Kind kind;
    const char* kindName;
    uint8_t baseType;  // its format character, 0 where it is no base type
    unsigned words;    // of the value itself
    unsigned share;    // bytes to ask for where no sizing call tells

    bool IsOut() const { return kind >= OutChar; }
    bool IsInterface() const { return kind == InInterface || kind == InInterfacePointer || kind == OutInterface; }
    bool NeedsEntry() const { return IsOut() || !baseType; }  // in the type format string
    unsigned ArgumentWords() const { return kind >= InInterface ? 1 : words; }
};

struct Parameter {
    const Form* form;
    std::string type;   // without stars
    size_t listed = 0;  // an interface pointer's number behind '@'

    size_t argument = 0, place = 0, entry = 0, value = 0;  // as in the frame
};

struct Operation {
    std::string name, line, where;
    std::vector<Parameter> parameters = {};  // in declaration order

    size_t format = 0, reply = 0, request = 0, number = 0, arguments = 0, words = 0;  // as in the frame
};

struct Interface {
    std::string name, path, where;
    Iid iid;
    const Interface* base = nullptr;  // null on IUnknown and IDispatch
    bool isDelegating = false;        // whether its bases lead to IDispatch
    size_t slots = 0;
    std::vector<Operation> operations = {};  // its own
};

struct Library {
    std::deque<Interface> interfaces;  // in declaration order
    std::map<std::string, const Interface*> byName;
    std::map<Iid, const Interface*> byIid;
    Bytes typeFormats, procedureFormats;
};

// The steps, a file each. They throw std::runtime_error with one line: the file, the line and the reason.
void ReadDefinitions(Library&, const Words& paths);
void LayOutTypeFormats(Library&, const std::string& automationTypes);
void LayOutProcedureFormats(Library&);
void WriteOutput(const Library&, const Words& paths, const std::string& folder);

Iid IidOf(const Library&, const std::string& type);  // of an interface as a parameter names it

// Calls step(interface, operation) in declaration order. Inherited operations do not come again.
void ForEachOperation(auto& library, auto step) {
    for (auto& interface : library.interfaces) {
        for (auto& operation : interface.operations) At(operation.where, [&] { step(interface, operation); });
    }
}

inline void AppendNumber(Bytes& bytes, uint32_t number, int width) {
    for (int i = 0; i < width; i++) bytes.push_back(number >> 8 * i);
}

}  // namespace generator
