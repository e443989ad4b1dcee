// Last step: the C++ files. formats.cpp, interfaces.inc, and in interfaces/ one for each file of definitions.
#include "generator/generator.h"

#include <filesystem>
#include <limits>
#include <set>

namespace generator {
namespace {

namespace fs = std::filesystem;

// Replaces every $name$ of a pattern.
std::string Fill(std::string pattern, const std::map<std::string, std::string>& values) {
    for (const auto& [name, value] : values) {
        const std::string mark = "$" + name + "$";
        for (size_t place; (place = pattern.find(mark)) != pattern.npos;) pattern.replace(place, mark.size(), value);
    }
    return pattern;
}

std::string Hexadecimal(const Bytes& bytes) {
    std::string text = "0x";
    for (uint8_t byte : bytes) text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return text;
}

std::string ByteList(const Bytes& bytes) {
    constexpr size_t perLine = 24;
    std::string text;
    for (size_t i = 0; i < bytes.size(); i++)
        text += (i == 0 ? "" : i % perLine ? ", " : ",\n    ") + Hexadecimal({bytes[i]});
    return text;
}

// ---- The format strings

std::string FormatString(const char* name, Bytes bytes) {
    constexpr size_t leading = 2;
    bytes.push_back(0);
    while ((leading + bytes.size()) % 4) bytes.push_back(0);
    return Text("extern const FormatString ", name, " = {{0, 0}, {\n    ", ByteList(bytes), "}};\n");
}

std::string FormatsFile(const Library& library) {
    return "// Both format strings.\n#include \"frame/descriptor.h\"\n\n" +
           FormatString("procedureFormats", library.procedureFormats) + "\n" +
           FormatString("typeFormats", library.typeFormats);
}

// ---- The list of interfaces, sorted by IID, of which frame/interfaces.cpp makes its own

// Which of the layouts in frame/tables.h an interface's tables have.
std::string TablesType(const Interface& interface) {
    return Text(interface.isDelegating ? "Delegating" : "Plain", "Tables<", interface.slots, ">");
}

std::string InterfacesFile(const Library& library) {
    std::string text = "// INTERFACE(name, its tables, the base whose operations the platform serves)\n";
    for (const auto& [iid, interface] : library.byIid) {
        const char* base = interface->isDelegating ? "&IID_IDispatch" : "nullptr";
        text += Text("INTERFACE(", interface->name, ", ", TablesType(*interface), ", ", base, ")\n");
    }
    return text + "#undef INTERFACE\n";
}

// ---- An operation's description and its thin routines

// A number for a field of a record in frame/operation.h, whose type says how far it may go.
template <typename Record, typename Type>
std::string Field(Type Record::*, size_t number, const char* meaning) {
    constexpr size_t most = std::numeric_limits<Type>::max();
    if (number > most) Refuse(meaning, " would be ", number, ", and can be ", most, " at most");
    return std::to_string(number);
}

std::string Description(const Parameter& parameter) {
    const Words fields = {
        parameter.form->kindName,
        Field(&::Parameter::argument, parameter.argument, "a parameter's word"),
        Field(&::Parameter::place, parameter.place, "a value's word"),
        Field(&::Parameter::entry, parameter.entry, "a parameter's offset in the type format string"),
        Field(&::Parameter::value, parameter.value, "a value's offset in the type format string"),
    };
    return "{" + Join(fields, ", ") + "}";
}

std::string Description(const Operation& operation) {
    Words parameters, outs;  // the in-values come first
    for (const Parameter& parameter : operation.parameters)
        (parameter.form->IsOut() ? outs : parameters).push_back(Description(parameter));
    const size_t ins = parameters.size();
    parameters.insert(parameters.end(), outs.begin(), outs.end());

    const Words fields = {
        Field(&::Operation::format, operation.format, "its offset in the procedure format string"),
        Field(&::Operation::reply, operation.reply, "the bytes of its reply"),
        Field(&::Operation::request, operation.request, "the bytes of its request"),
        Field(&::Operation::number, operation.number, "its number"),
        Field(&::Operation::arguments, operation.arguments, "the words of its arguments"),
        Field(&::Operation::words, operation.words, "its words in a stub"),
        Field(&::Operation::ins, ins, "the count of its in-values"),
        Field(&::Operation::all, parameters.size(), "the count of its parameters"),
        "{" + Join(parameters, ", ") + "}",
    };
    return "{" + Join(fields, ", ") + "}";
}

std::string Arguments(const Operation& operation, const char* prefix) {
    Words arguments;
    for (size_t i = 0; i < operation.arguments; i++) arguments.push_back(Text(prefix, i));
    return Join(arguments, ", ");
}

std::string ProxySignature(const Operation& operation) {
    return Text("extern \"C\" HRESULT __stdcall ", operation.name, "_Proxy(", Arguments(operation, "Word a"), ")");
}

std::string StubSignature(const Operation& operation) {
    return Text("extern \"C\" void __stdcall ", operation.name,
                "_Stub(IRpcStubBuffer* stub, IRpcChannelBuffer* channel, RPC_MESSAGE* message, uint32_t* phase)");
}

constexpr char routinesPattern[] = R"(// $line$
static const Operation $name$ = $description$;
$proxy$ { return CallProxy($name$, $arguments$); }
$stub$ { CallStub($name$, stub, channel, message, phase); }
)";

std::string Routines(const Operation& operation) {
    return Fill(routinesPattern, {{"line", operation.line},
                                  {"name", operation.name},
                                  {"description", Description(operation)},
                                  {"proxy", ProxySignature(operation)},
                                  {"stub", StubSignature(operation)},
                                  {"arguments", Arguments(operation, "a")}});
}

// ---- An interface's tables

// The operations behind its slots, from the first that the platform does not serve.
std::vector<const Operation*> Served(const Interface& interface) {
    std::vector<const Operation*> served;
    if (interface.base) served = Served(*interface.base);
    for (const Operation& operation : interface.operations) served.push_back(&operation);
    return served;
}

std::string IidFields(const Iid& iid) {
    return Text(Hexadecimal({iid[3], iid[2], iid[1], iid[0]}), ", ", Hexadecimal({iid[5], iid[4]}), ", ",
                Hexadecimal({iid[7], iid[6]}), ", {", ByteList({iid.begin() + 8, iid.end()}), "}");
}

constexpr char tablesPattern[] = R"(static const IID $name$_IID = {$iid$};
static const PRPC_STUB_FUNCTION $name$_Dispatch[] = {$FORM$_STUBS $stubs$};
static const uint16_t $name$_Formats[] = {$FORM$_FORMATS $formats$};
static const MIDL_SERVER_INFO $name$_Server = SERVER_INFO($name$_Formats);
$type$ $name$_Tables = {
    &$name$_IID,
    {$FORM$_PROXIES $proxies$},
    {&$name$_IID, &$name$_Server, $slots$, $name$_Dispatch - 3, $FORM$_STUB_BUFFER}};
)";

std::string Tables(const Interface& interface) {
    Words proxies, stubs, formats;
    for (const Operation* operation : Served(interface)) {
        proxies.push_back("ADDRESS(" + operation->name + "_Proxy)");
        stubs.push_back(operation->name + "_Stub");
        formats.push_back(std::to_string(operation->format));
    }
    const char* linkage = interface.isDelegating ? "" : "extern ";  // or C++ keeps a constant to its own file
    return Fill(tablesPattern, {{"name", interface.name},
                                {"iid", IidFields(interface.iid)},
                                {"type", linkage + TablesType(interface)},
                                {"FORM", interface.isDelegating ? "DELEGATING" : "PLAIN"},
                                {"slots", std::to_string(interface.slots)},
                                {"proxies", Join(proxies, ", ")},
                                {"stubs", Join(stubs, ", ")},
                                {"formats", Join(formats, ", ")}});
}

// ---- Files

// The routines and tables of the interfaces that one file defines, after the routines that they inherit from others.
std::string DefinitionsFile(const Library& library, const std::string& path) {
    std::string declarations, definitions;
    std::set<const Operation*> declared;
    for (const Interface& interface : library.interfaces) {
        if (interface.path != path) continue;
        definitions += "\n// " + interface.name + "\n";
        for (const Operation& operation : interface.operations) {
            At(operation.where, [&] { definitions += Routines(operation); });
            declared.insert(&operation);
        }
        for (const Operation* operation : Served(interface)) {
            if (declared.insert(operation).second)
                declarations += ProxySignature(*operation) + ";\n" + StubSignature(*operation) + ";\n";
        }
        definitions += Tables(interface);
    }
    return "#include \"frame/tables.h\"\n\n" + declarations + definitions;
}

// A file whose content stays the same is left alone, so that only what changed is compiled.
void Write(const fs::path& path, const std::string& text) {
    std::ifstream old(path);
    if (std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
    fs::create_directories(path.parent_path());
    if (!(std::ofstream(path) << text << std::flush)) Refuse(path.string(), " cannot be written");
}

}  // namespace

void WriteOutput(const Library& library, const Words& paths, const std::string& folder) {
    std::map<fs::path, std::string> files = {{"formats.cpp", FormatsFile(library)},
                                             {"interfaces.inc", InterfacesFile(library)}};
    for (const std::string& path : paths)
        files["interfaces" / fs::path(path).parent_path().filename() += ".cpp"] = DefinitionsFile(library, path);
    for (const auto& [name, text] : files) Write(folder / name, text);
}

}  // namespace generator
