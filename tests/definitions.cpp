// Reads the definitions on its own and not as the generator does, so that it finds its faults. It refuses nothing: the
// generator has done that.
#include "tests/definitions.h"
#include "standin/registry.h"
#include "standin/runtime.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

namespace {

// "in VARIANT; out VRNInterface218** @1104", or "none"
std::vector<Parameter> ReadParameters(std::istream& list) {
    std::vector<Parameter> parameters;
    for (std::string text; std::getline(list, text, ';');) {
        std::string direction, type, entry;
        std::istringstream(text) >> direction >> type >> entry;
        if (direction == "none") break;
        parameters.push_back({direction == "out", type, entry.empty() ? -1 : std::stoi(entry.substr(1))});
    }
    return parameters;
}

const Interface& Find(const std::deque<Interface>& interfaces, const std::string& name) {
    auto found = std::ranges::find(interfaces, name, &Interface::name);
    if (found == interfaces.end()) throw std::runtime_error(name + " is not defined");
    return *found;
}

Interface ReadInterface(std::istream& words, const std::deque<Interface>& earlier) {
    std::string name, iid, base;
    words >> name >> iid >> base;
    Interface interface{name, ParseGuid(iid), nullptr, base == "IDispatch", 0, {}};
    interface.slots = interface.FirstRoutine();
    if (base == "IDispatch" || base == "IUnknown") return interface;
    interface.base = &Find(earlier, base);
    interface.isDispatch = interface.base->isDispatch;
    interface.slots = interface.base->slots;
    return interface;
}

// Those that the Makefile finds, in its order.
std::set<std::string> DefinitionFiles() {
    std::set<std::string> paths;
    for (const auto& folder : std::filesystem::directory_iterator("interfaces")) {
        if (!folder.path().filename().string().starts_with('.')) paths.insert(folder.path() / "definitions.txt");
    }
    return paths;
}

}  // namespace

void ReadDefinitions(const std::string& path, std::deque<Interface>& interfaces) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string first;
        if (!(words >> first) || first[0] == '#') continue;
        if (first == "interface") {
            interfaces.push_back(ReadInterface(words, interfaces));
        } else {
            interfaces.back().operations.push_back({std::stoi(first), ReadParameters(words)});
            interfaces.back().slots++;
        }
    }
}

const std::deque<Interface>& Interfaces() {
    static std::deque<Interface> interfaces;
    if (interfaces.empty()) {
        for (const std::string& path : DefinitionFiles()) ReadDefinitions(path, interfaces);
    }
    return interfaces;
}

const Interface& InterfaceNamed(const std::string& name) { return Find(Interfaces(), name); }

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
    if (name[0] == '{') return ParseGuid(name.substr(1));
    return InterfaceNamed(name).iid;
}
