// First step: reads the definitions, and gives every value its words in a stub and its share of a message.
#include "generator/generator.h"
#include "platform/formats.h"

#include <algorithm>

namespace generator {
namespace {

#define KIND(kind) kind, #kind

// A share is what the value may take with its alignment, a narrow one being written as a word; in a reply 20 more.
constexpr Form forms[] = {
    // name              kind                      base type  words  share
    {"in char",          KIND(InChar),             FC_CHAR,   1,     5},
    {"in short",         KIND(InShort),            FC_SHORT,  1,     6},
    {"in long",          KIND(InLong),             FC_LONG,   1,     8},
    {"in float",         KIND(InLong),             FC_FLOAT,  1,     8},
    {"in double",        KIND(InDouble),           FC_DOUBLE, 2,     16},
    {"in enum32",        KIND(InEnum),             FC_ENUM32, 1,     8},
    {"in BSTR",          KIND(InValue),            0,         1,     0},
    {"in VARIANT",       KIND(InValue),            0,         4,     0},
    {"in BSTR*",         KIND(InValuePointer),     0,         1,     0},
    {"in interface*",    KIND(InInterface),        0,         1,     0},
    {"in interface**",   KIND(InInterfacePointer), 0,         1,     0},
    {"out char*",        KIND(OutChar),            FC_CHAR,   1,     25},
    {"out short*",       KIND(OutShort),           FC_SHORT,  1,     26},
    {"out long*",        KIND(OutLong),            FC_LONG,   1,     28},
    {"out float*",       KIND(OutLong),            FC_FLOAT,  1,     28},
    {"out double*",      KIND(OutDouble),          FC_DOUBLE, 2,     36},
    {"out enum32*",      KIND(OutEnum),            FC_ENUM32, 1,     28},
    {"out BSTR*",        KIND(OutPointer),         0,         1,     0},
    {"out VARIANT*",     KIND(OutVariant),         0,         4,     0},
    {"out LPSAFEARRAY*", KIND(OutPointer),         0,         1,     0},
    {"out interface**",  KIND(OutInterface),       0,         1,     0},
};
constexpr unsigned ResultShare = 8;  // of the HRESULT, in every reply

// The platform's interfaces, from which all others derive.
struct Root {
    const char* iid;
    size_t slots;
    bool isDelegating;
};
const std::map<std::string, Root> roots = {
    {"IUnknown", {"00000000-0000-0000-C000-000000000046", 3, false}},
    {"IDispatch", {"00020400-0000-0000-C000-000000000046", 7, true}},
};

// ---- Words

bool IsNumber(const std::string& text) { return !text.empty() && text.find_first_not_of("0123456789") == text.npos; }

size_t ToNumber(const std::string& digits) { return strtoul(digits.c_str(), nullptr, 10); }

bool IsName(const std::string& text) {
    return !text.empty() && std::ranges::all_of(text, [](uint8_t letter) { return isalnum(letter) || letter == '_'; });
}

bool IsInBraces(const std::string& text) { return text.starts_with('{') && text.ends_with('}'); }

bool IsIid(const std::string& text) {
    auto fits = [](uint8_t letter, char wanted) {
        return wanted == '-' ? letter == '-' : isxdigit(letter) && !islower(letter);
    };
    return std::ranges::equal(text, std::string("XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX"), fits);
}

Iid ToIid(const std::string& text) {
    // Where each byte's digits stand: the first three groups are numbers, and lie in memory low byte first.
    constexpr size_t digits[] = {6, 4, 2, 0, 11, 9, 16, 14, 19, 21, 24, 26, 28, 30, 32, 34};
    Iid iid;
    for (size_t i = 0; i < iid.size(); i++) iid[i] = std::stoi(text.substr(digits[i], 2), nullptr, 16);
    return iid;
}

const Form* FindForm(const std::string& name) {
    auto form = std::ranges::find(forms, name, &Form::name);
    return form == std::end(forms) ? nullptr : form;
}

// Every type but the interfaces can be returned through one star.
bool IsValueType(const std::string& type) { return FindForm("out " + type + "*"); }

// ---- Operations

// "out VRNInterface130** @88"
Parameter ReadParameter(const std::string& written) {
    Words words = WordsOf(written);
    const std::string text = Join(words, " ");
    const bool isShort = words.size() <= 3;
    words.resize(3);
    const std::string &way = words[0], &entry = words[2];
    const std::string type = words[1].substr(0, words[1].find_last_not_of('*') + 1);
    const std::string stars = words[1].substr(type.size());
    if (!isShort || (way != "in" && way != "out") || !(IsName(type) || IsInBraces(type)) ||
        !(entry.empty() || (entry[0] == '@' && IsNumber(entry.substr(1)))))
        Refuse("'", text, "' is no parameter: write 'in' or 'out', its type and, for an interface, '@' and its entry");

    const Form* form = FindForm(way + " " + (IsValueType(type) ? type : "interface") + stars);
    if (!form) Refuse("'", text, "' is of a kind that the library does not carry");
    if (!form->IsInterface()) {
        if (!entry.empty()) Refuse("'", text, "' has no '@': its entry follows from its type");
        return {form, type};
    }
    if (entry.empty()) Refuse("'", text, "' needs its entry in the type format string: '@' and a number");
    return {form, type, ToNumber(entry.substr(1))};
}

// A stub keeps the argument list, then the places of the out-values.
void LayOutWords(Operation& operation) {
    operation.words = 1;  // the object
    for (Parameter& parameter : operation.parameters) {
        parameter.argument = parameter.place = operation.words;
        operation.words += parameter.form->ArgumentWords();
    }
    operation.arguments = operation.words;
    for (Parameter& parameter : operation.parameters) {
        if (!parameter.form->IsOut()) continue;
        parameter.place = operation.words;
        operation.words += parameter.form->words;
    }
    if (operation.words > MostWords)
        Refuse(operation.name, " takes ", operation.words, " words, and a stub has room for ", MostWords);
}

void AddUpShares(Operation& operation) {
    operation.reply = ResultShare;
    for (const Parameter& parameter : operation.parameters)
        (parameter.form->IsOut() ? operation.reply : operation.request) += parameter.form->share;
}

// "8 in BSTR; out short*"
void ReadOperation(Interface* interface, const Words& words, const std::string& where) {
    if (!interface || !IsNumber(words[0]) || words.size() < 2)
        Refuse("expected an interface, or an operation of one: its number and its parameters or 'none'");
    if (ToNumber(words[0]) != interface->slots)
        Refuse("the next operation of ", interface->name, " is number ", interface->slots, ", not ", words[0]);

    Operation operation{Text(interface->name, "_Op", interface->slots), Join(words, " "), where};
    operation.number = interface->slots++;
    if (std::string list = operation.line.substr(words[0].size() + 1); list != "none") {
        std::istringstream parameters(list + ";");
        for (std::string text; std::getline(parameters, text, ';');)
            operation.parameters.push_back(ReadParameter(text));
    }
    LayOutWords(operation);
    AddUpShares(operation);
    interface->operations.push_back(operation);
}

// ---- Interfaces

void RefuseRepetition(const Library& library, const Interface& interface) {
    if (auto other = library.byName.find(interface.name); other != library.byName.end())
        Refuse(interface.name, " is defined already, at ", other->second->where);
    if (auto other = library.byIid.find(interface.iid); other != library.byIid.end())
        Refuse(other->second->name, " has this IID already, at ", other->second->where);
    if (roots.contains(interface.name) || IsValueType(interface.name))
        Refuse(interface.name, " is the name of one of the platform's types");
    for (const auto& [name, root] : roots) {
        if (interface.iid == ToIid(root.iid)) Refuse("this is the IID of ", name, ", which the platform serves");
    }
}

// "interface VRNInterface153 CF475649-7403-4C0E-A530-0D9251CE61FA IDispatch"
Interface* ReadInterface(Library& library, const Words& words, const std::string& path, const std::string& where) {
    if (words.size() != 4 || !IsName(words[1]) || !isalpha(words[1][0]))
        Refuse("an interface has a name, an IID and a base: interface NAME IID BASE");
    const std::string &name = words[1], &iid = words[2], &base = words[3];
    if (!IsIid(iid)) Refuse("'", iid, "' is no IID: write it as 00020400-0000-0000-C000-000000000046");

    Interface interface{name, path, where, ToIid(iid)};
    if (roots.contains(base)) {
        interface.isDelegating = roots.at(base).isDelegating;
        interface.slots = roots.at(base).slots;
    } else {
        if (!library.byName.contains(base)) Refuse("its base ", base, " is not defined before it");
        interface.base = library.byName.at(base);
        interface.isDelegating = interface.base->isDelegating;
        interface.slots = interface.base->slots;
    }
    RefuseRepetition(library, interface);

    Interface* added = &library.interfaces.emplace_back(interface);
    library.byName[name] = library.byIid[interface.iid] = added;
    return added;
}

}  // namespace

void ReadDefinitions(Library& library, const Words& paths) {
    for (const std::string& path : paths) {
        Interface* current = nullptr;
        ReadLines(path, [&](const std::string& line, const std::string& where) {
            Words words = WordsOf(line);
            if (words.empty() || words[0].starts_with('#')) return;
            if (words[0] == "interface") {
                current = ReadInterface(library, words, path, where);
            } else {
                ReadOperation(current, words, where);
            }
        });
    }
}

Iid IidOf(const Library& library, const std::string& type) {
    if (library.byName.contains(type)) return library.byName.at(type)->iid;
    if (roots.contains(type)) return ToIid(roots.at(type).iid);
    if (!IsInBraces(type) || !IsIid(type.substr(1, type.size() - 2))) Refuse(type, " is not defined");
    return ToIid(type.substr(1));
}

}  // namespace generator
