// Reads `interfaces/block*/definitions.txt`, on its own and not as the generator does, so that it finds its faults.
#include "tests/definitions.h"
#include "standin/runtime.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>

namespace {

IID ParseIid(const std::string& text) {
    IID iid;
    uint8_t* last = iid.Data4;
    int fields = sscanf(text.c_str(), "%8x-%4hx-%4hx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx", &iid.Data1, &iid.Data2,
                        &iid.Data3, last, last + 1, last + 2, last + 3, last + 4, last + 5, last + 6, last + 7);
    if (fields != 11 || text.size() != 36) throw std::runtime_error("\"" + text + "\" is no IID");
    return iid;
}

// "out VRNInterface130** @88"
Parameter ParseParameter(const std::string& text) {
    std::istringstream words(text);
    std::string direction, type, entry;
    words >> direction >> type >> entry;
    if ((direction != "in" && direction != "out") || type.empty() || !(entry.empty() || entry[0] == '@')) {
        throw std::runtime_error("\"" + text + "\" is no parameter");
    }
    return {direction == "out", type, entry.empty() ? -1 : std::stoi(entry.substr(1))};
}

// "  7 in VARIANT; out VRNInterface218** @1104"
Operation ParseOperation(const std::string& line) {
    std::istringstream words(line);
    Operation operation;
    if (!(words >> operation.number >> std::ws)) throw std::runtime_error("\"" + line + "\" is no operation");
    for (std::string text; std::getline(words, text, ';');) {
        if (text != "none") operation.parameters.push_back(ParseParameter(text));
    }
    return operation;
}

struct Definitions {
    std::vector<Interface> interfaces;
    std::vector<std::string> bases;  // of each interface, as written
    std::map<std::string, size_t> positions;

    void AddLine(const std::string& line) {
        if (line.empty() || line[0] == '#') return;
        if (line[0] == ' ') return interfaces.back().operations.push_back(ParseOperation(line));
        std::istringstream words(line);
        std::string keyword, name, iid, base;
        words >> keyword >> name >> iid >> base;
        if (keyword != "interface" || !positions.emplace(name, interfaces.size()).second) {
            throw std::runtime_error("\"" + line + "\" opens no new interface");
        }
        interfaces.push_back({name, ParseIid(iid), nullptr, false, 0, {}});
        bases.push_back(base);
    }

    void ReadFile(const std::string& path) {
        std::ifstream file(path);
        int number = 0;
        for (std::string line; std::getline(file, line);) {
            number++;
            try {
                AddLine(line);
            } catch (const std::exception& fault) {
                throw std::runtime_error(path + ":" + std::to_string(number) + ": " + fault.what());
            }
        }
    }

    // A base may be declared after the interfaces that derive from it.
    void Derive(size_t position) {
        Interface& derived = interfaces[position];
        if (derived.slots) return;
        derived.isDispatch = bases[position] == "IDispatch";
        derived.slots = derived.FirstRoutine();
        if (!derived.isDispatch && bases[position] != "IUnknown") {
            size_t base = positions.at(bases[position]);
            Derive(base);
            derived.base = &interfaces[base];
            derived.isDispatch = derived.base->isDispatch;
            derived.slots = derived.base->slots;
        }
        for (const Operation& operation : derived.operations) {
            if (operation.number != derived.slots++) throw std::runtime_error(derived.name + " skips a number");
        }
    }
};

Definitions ReadDefinitions() {
    std::vector<std::string> paths;
    for (const auto& block : std::filesystem::directory_iterator("interfaces")) {
        if (block.is_directory()) paths.push_back(block.path() / "definitions.txt");
    }
    std::sort(paths.begin(), paths.end());

    Definitions definitions;
    for (const std::string& path : paths) definitions.ReadFile(path);
    for (size_t i = 0; i < definitions.interfaces.size(); i++) definitions.Derive(i);
    return definitions;
}

const Definitions& AllDefinitions() {
    static const Definitions definitions = ReadDefinitions();
    return definitions;
}

}  // namespace

const std::vector<Interface>& Interfaces() { return AllDefinitions().interfaces; }

const Interface& InterfaceNamed(const std::string& name) { return Interfaces()[AllDefinitions().positions.at(name)]; }

const Interface& DeclaringInterface(const Interface& interface, int slot) {
    const Interface* declaring = &interface;
    while (declaring->base && slot < declaring->base->slots) declaring = declaring->base;
    return *declaring;
}

const Operation& OperationAt(const Interface& interface, int slot) {
    const std::vector<Operation>& operations = DeclaringInterface(interface, slot).operations;
    return operations.at(slot - operations.at(0).number);
}

int ArgumentWords(const Parameter& parameter) {
    return parameter.type == "VARIANT" ? 4 : parameter.type == "double" ? 2 : 1;
}

bool IsInterfacePointer(const Parameter& parameter) { return parameter.entry != -1; }

IID PointedIid(const Parameter& parameter) {
    std::string name = parameter.type.substr(0, parameter.type.find('*'));
    if (name == "IUnknown") return IID_IUnknown;
    if (name == "IDispatch") return IID_IDispatch;
    if (name[0] == '{') return ParseIid(name.substr(1, 36));
    return InterfaceNamed(name).iid;
}
