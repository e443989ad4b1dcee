// Second step: the type format string. One walk over all parameters; an entry stands where the walk first needs it.
#include "generator/generator.h"
#include "platform/formats.h"

namespace generator {
namespace {

constexpr size_t PointerSize = 4;  // of a pointer's entry

// The signed 16-bit distance from its own place to an entry.
void AppendOffset(Bytes& bytes, size_t place, size_t target) {
    ptrdiff_t distance = target - place;
    if (distance < INT16_MIN || distance > INT16_MAX)
        Refuse("the entry at @", target, " is out of reach of a 16-bit offset at @", place);
    AppendNumber(bytes, distance, 2);
}

// ---- The wire forms of automation-types.txt, which explains its notation

struct WireForm {
    size_t start = 0;  // the one place where its offsets are right
    Bytes bytes;

    size_t End() const { return start + bytes.size(); }
};

long ReadNumber(const std::string& text) {
    char* end;
    long number = strtol(text.c_str(), &end, 0);
    if (text.empty() || *end) Refuse("'", text, "' is neither a format character nor a number");
    return number;
}

void AssembleWord(WireForm& form, const std::string& word) {
#define NAMED(name, value) {#name, name},
    static const std::map<std::string, uint8_t> characters = {FORMAT_CHARACTERS(NAMED)};
    if (characters.contains(word)) return form.bytes.push_back(characters.at(word));
    if (word.starts_with("->")) return AppendOffset(form.bytes, form.End(), ReadNumber(word.substr(2)));
    int width = word.ends_with('l') ? 4 : word.ends_with('s') ? 2 : 1;
    AppendNumber(form.bytes, ReadNumber(word.substr(0, word.size() - (width > 1))), width);
}

std::map<std::string, WireForm> ReadWireForms(const std::string& path) {
    std::map<std::string, WireForm> forms;
    std::string type;
    ReadLines(path, [&](const std::string& line, const std::string&) {
        Words words = WordsOf(line.substr(0, line.find('#')));
        if (words.size() == 1) type = words[0];
        if (words.size() <= 1) return;
        WireForm& form = forms[type];
        size_t offset = ReadNumber(words[0]);
        if (form.bytes.empty()) form.start = offset;
        if (offset != form.End()) Refuse("this entry stands at ", form.End(), ", not at ", offset);
        for (size_t i = 1; i < words.size(); i++) AssembleWord(form, words[i]);
    });
    return forms;
}

// ---- The walk

struct ValueEntries {
    size_t entry, value;  // as a parameter has them
};

// What a number behind '@' may name.
struct InterfaceEntry {
    Kind kind;
    Iid iid;
    size_t interfacePointer;  // the FC_IP entry that it is, or leads to
    bool isPointee = false;   // whether it came with an out-value's entry
};

struct Walk {
    const Library& library;
    const std::map<std::string, WireForm> wireForms;
    Bytes bytes = {0, 0};                               // offset 0 names no type
    std::map<std::string, ValueEntries> values = {};    // by form: each has one entry for the whole library
    std::map<size_t, InterfaceEntry> interfaces = {};   // by offset
    std::map<std::pair<Kind, Iid>, size_t> named = {};  // the FC_IP entries that the current interface has first led to
};

// Both return the offset of what they append.
size_t Append(Walk& walk, const Bytes& bytes) {
    size_t offset = walk.bytes.size();
    walk.bytes.insert(walk.bytes.end(), bytes.begin(), bytes.end());
    return offset;
}

size_t AppendPointer(Walk& walk, uint8_t character, uint8_t flags, size_t target) {
    size_t offset = Append(walk, {character, flags});
    AppendOffset(walk.bytes, walk.bytes.size(), target);
    return offset;
}

// ---- Values

struct AutomationType {
    uint16_t row;         // in the user-marshal table of frame/descriptor.cpp
    size_t wire;          // the entry of its wire form, behind the pointer that an in-value's begins with
    const char* bringer;  // the form that brings that entry into the string
};
const std::map<std::string, AutomationType> automationTypes = {
    {"BSTR", {0, 16, "in BSTR"}},
    {"VARIANT", {1, 1074, "in VARIANT"}},
    {"LPSAFEARRAY", {2, 982, "in VARIANT"}},
};

size_t AppendUserMarshal(Walk& walk, const Parameter& parameter, size_t wirePointer) {
    constexpr uint8_t uniquePointer = 0x80, alignedToFour = 3;
    size_t offset = Append(walk, {FC_USER_MARSHAL, uniquePointer | alignedToFour});
    AppendNumber(walk.bytes, automationTypes.at(parameter.type).row, 2);
    AppendNumber(walk.bytes, parameter.form->words * sizeof(Word), 2);
    AppendNumber(walk.bytes, 0, 2);  // no fixed size on the wire
    AppendOffset(walk.bytes, walk.bytes.size(), wirePointer);
    return offset;
}

ValueEntries AppendInValue(Walk& walk, const Parameter& parameter) {
    auto form = walk.wireForms.find(parameter.type);
    if (form == walk.wireForms.end() || form->second.start != walk.bytes.size())
        Refuse("the wire form of ", parameter.type, " would come to stand at ", walk.bytes.size(),
               ", where nothing finds it");
    size_t value = AppendUserMarshal(walk, parameter, Append(walk, form->second.bytes));
    return {value, value};
}

// The reference pointer leads over the pointers of the wire form to the user-marshal entry behind them.
ValueEntries AppendOutValue(Walk& walk, const Parameter& parameter) {
    const bool isArray = parameter.type == "LPSAFEARRAY";  // whose wire form is a pointer to a pointer
    const size_t wirePointer = walk.bytes.size() + PointerSize;
    size_t entry = AppendPointer(walk, FC_RP, FC_ALLOCED_ON_STACK, wirePointer + (isArray ? 2 : 1) * PointerSize);
    if (isArray) AppendPointer(walk, FC_OP, FC_POINTER_DEREF, wirePointer + PointerSize);
    AppendPointer(walk, FC_OP, 0, automationTypes.at(parameter.type).wire);
    return {entry, AppendUserMarshal(walk, parameter, wirePointer)};
}

ValueEntries AppendValue(Walk& walk, const Parameter& parameter) {
    const Form& form = *parameter.form;
    if (form.baseType) {
        size_t entry = Append(walk, {FC_RP, FC_ALLOCED_ON_STACK | FC_SIMPLE_POINTER, form.baseType, FC_PAD});
        return {entry, entry};
    }
    if (form.kind == InValue) return AppendInValue(walk, parameter);

    const char* bringer = automationTypes.at(parameter.type).bringer;
    if (!walk.values.contains(bringer)) Refuse("an '", bringer, "' must stand before the first '", form.name, "'");
    if (form.IsOut()) return AppendOutValue(walk, parameter);
    size_t value = walk.values.at(bringer).value;
    return {AppendPointer(walk, FC_RP, 0, value), value};
}

ValueEntries PlaceValue(Walk& walk, const Parameter& parameter) {
    const char* form = parameter.form->name;
    if (!walk.values.contains(form)) walk.values[form] = AppendValue(walk, parameter);
    return walk.values.at(form);
}

// ---- Interface pointers

void AppendInterfacePointer(Walk& walk, const Iid& iid, bool isPointee) {
    size_t offset = Append(walk, {FC_IP, FC_CONSTANT_IID});
    Append(walk, {iid.begin(), iid.end()});
    walk.interfaces[offset] = {InInterface, iid, offset, isPointee};
}

// A pointer to an interface pointer leads back to an entry that its interface has used the other way, if there is one.
void AppendInterface(Walk& walk, const Parameter& parameter, const Iid& iid) {
    const Kind kind = parameter.form->kind;
    if (kind == InInterface) return AppendInterfacePointer(walk, iid, false);

    const bool isOut = kind == OutInterface;
    const auto known = walk.named.find({isOut ? InInterface : OutInterface, iid});
    const bool isKnown = known != walk.named.end();
    if (!isKnown && !isOut) Refuse("an 'out ", parameter.type, "**' of the same interface must stand before it");
    size_t target = isKnown ? known->second : walk.bytes.size() + PointerSize;
    size_t offset = AppendPointer(walk, FC_RP, FC_POINTER_DEREF | (isOut ? FC_ALLOCED_ON_STACK : 0), target);
    walk.interfaces[offset] = {kind, iid, target};
    if (!isKnown) AppendInterfacePointer(walk, iid, true);
}

ValueEntries PlaceInterface(Walk& walk, const Parameter& parameter) {
    const Kind kind = parameter.form->kind;
    const Iid iid = IidOf(walk.library, parameter.type);
    const size_t listed = parameter.listed, end = walk.bytes.size();
    if (listed == end) AppendInterface(walk, parameter, iid);

    auto entry = walk.interfaces.find(listed);
    if (entry == walk.interfaces.end() || entry->second.kind != kind || entry->second.iid != iid)
        Refuse("@", listed, " is no entry of '", parameter.form->name, "' for ", parameter.type,
               "; a new one stands at @", end);
    if (!entry->second.isPointee) walk.named.insert({{kind, iid}, entry->second.interfacePointer});
    return {listed, listed};
}

}  // namespace

void LayOutTypeFormats(Library& library, const std::string& automationTypes) {
    Walk walk{library, ReadWireForms(automationTypes)};
    ForEachOperation(library, [&](const Interface& interface, Operation& operation) {
        if (&operation == &interface.operations.front()) walk.named.clear();
        for (Parameter& parameter : operation.parameters) {
            if (!parameter.form->NeedsEntry()) continue;
            auto [entry, value] = (parameter.form->IsInterface() ? PlaceInterface : PlaceValue)(walk, parameter);
            parameter.entry = entry;
            parameter.value = value;
        }
    });
    library.typeFormats = walk.bytes;
}

}  // namespace generator
