#!/usr/bin/env python3
"""Turns the interface definitions into the library's tables, format strings and thin routines.

usage: generate.py OUTPUT DEFINITIONS...
The definition files are read in the order given, which is the order of declaration. OUTPUT receives a C++ file for
each, formats.cpp and interfaces.inc; a file whose content stays the same is left alone, so that only what changed is
compiled.
"""
import re
import struct
import sys
import uuid
from pathlib import Path

# ---- The kinds of parameters

class Kind:
    def __init__(self, steps, words=1, share=0, place=1, code=None):
        self.steps = steps  # its row in frame/kinds.cpp
        self.words = words  # 32-bit words in the argument list
        self.share = share  # bytes to ask for where no sizing call tells: what it may take, and in a reply 20 to spare
        self.place = place  # words of an out-value itself
        self.code = code    # the format character of a plain value


KINDS = {
    "in char": Kind("InChar", share=5, code=0x02),
    "in short": Kind("InShort", share=6, code=0x06),
    "in long": Kind("InLong", share=8, code=0x08),
    "in float": Kind("InLong", share=8, code=0x0A),
    "in double": Kind("InDouble", words=2, share=16, code=0x0C),
    "in enum32": Kind("InEnum", share=8, code=0x0E),
    "in BSTR": Kind("InValue"),
    "in VARIANT": Kind("InValue", words=4),
    "in BSTR*": Kind("InValuePointer"),
    "in interface*": Kind("InInterface"),
    "in interface**": Kind("InInterfacePointer"),
    "out char*": Kind("OutChar", share=25, code=0x02),
    "out short*": Kind("OutShort", share=26, code=0x06),
    "out long*": Kind("OutLong", share=28, code=0x08),
    "out float*": Kind("OutLong", share=28, code=0x0A),
    "out double*": Kind("OutDouble", share=36, place=2, code=0x0C),
    "out enum32*": Kind("OutEnum", share=28, code=0x0E),
    "out BSTR*": Kind("OutPointer"),
    "out VARIANT*": Kind("OutVariant", place=4),
    "out LPSAFEARRAY*": Kind("OutPointer"),
    "out interface**": Kind("OutInterface"),
}
PLAIN_TYPES = {kind.split()[1].strip("*") for kind in KINDS} - {"interface"}
RESULT_SHARE = 8  # of the HRESULT, in every reply
MOST_WORDS = 32   # MostWords in frame/operation.h

# ---- Reading the definitions

IID_PATTERN = r"[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}"


class Wrong(Exception):
    """What is wrong in a definition, told to the person who wrote it."""


class Interface:
    def __init__(self, name, iid, base, where):
        self.name, self.iid, self.base, self.where = name, iid, base, where
        self.operations = []

    def first(self):
        return {"IUnknown": 3, "IDispatch": 7}.get(self.base) or self.base.slots()

    def slots(self):
        return self.first() + len(self.operations)

    def root(self):
        return self.base if isinstance(self.base, str) else self.base.root()

    def form(self):
        """Which of the layouts in frame/tables.h its tables have."""
        return {"IDispatch": "Delegating", "IUnknown": "Plain"}[self.root()]

    def served(self):
        """The operations behind its slots, from the first that the platform does not serve."""
        return ([] if isinstance(self.base, str) else self.base.served()) + self.operations


class Operation:
    def __init__(self, interface, number, parameters, line, where):
        self.interface, self.number, self.parameters, self.line, self.where = interface, number, parameters, line, where
        self.name = f"{interface.name}_Op{number}"
        self.lay_out()

    def lay_out(self):
        """Gives the values their words in a stub: the argument list, then the places of the out-values."""
        words = 1  # the object
        for parameter in self.parameters:
            parameter.argument = parameter.place = words
            words += parameter.kind.words
        self.arguments = words
        for parameter in self.parameters:
            if parameter.out:
                parameter.place = words
                words += parameter.kind.place
        self.words = words
        if words > MOST_WORDS:
            raise Wrong(f"{self.name} takes {words} words, and a stub has room for {MOST_WORDS}")


class Parameter:
    def __init__(self, text):
        match = re.fullmatch(r"(in|out) (\w+|\{.*\})(\**)(?: @(\d+))?", text)
        if not match:
            raise Wrong(f"'{text}' is no parameter: write 'in' or 'out', its type and, for an interface, "
                        "'@' and its entry")
        way, self.type, stars, entry = match.groups()
        self.out = way == "out"
        self.is_interface = self.type not in PLAIN_TYPES
        self.kind_name = f"{way} {'interface' if self.is_interface else self.type}{stars}"
        if self.kind_name not in KINDS:
            raise Wrong(f"'{text}' is of a kind that the library does not carry")
        if self.is_interface and not entry:
            raise Wrong(f"'{text}' needs its entry in the type format string: '@' and a number")
        if entry and not self.is_interface:
            raise Wrong(f"'{text}' has no '@': its entry follows from its type")
        self.kind = KINDS[self.kind_name]
        self.listed = int(entry or 0)


def read_definitions(paths):
    interfaces, by_iid = {}, {}
    for path in paths:
        current = None
        for number, line in enumerate(Path(path).read_text().splitlines(), 1):
            where = f"{path}:{number}"
            words = line.split()
            if not words or words[0].startswith("#"):
                continue
            try:
                if words[0] == "interface":
                    current = read_interface(words, interfaces, where)
                    if current.name in interfaces:
                        raise Wrong(f"{current.name} is defined already, at {interfaces[current.name].where}")
                    if current.iid in by_iid:
                        raise Wrong(f"{by_iid[current.iid].name} has this IID already, at {by_iid[current.iid].where}")
                    interfaces[current.name] = by_iid[current.iid] = current
                else:
                    read_operation(line.strip(), current, where)
            except Wrong as reason:
                raise Wrong(f"{where}: {reason}") from None
    return interfaces


def read_interface(words, interfaces, where):
    if len(words) != 4 or not re.fullmatch(r"[A-Za-z]\w*", words[1]):
        raise Wrong("an interface has a name, an IID and a base: interface NAME IID BASE")
    _, name, iid, base = words
    if not re.fullmatch(IID_PATTERN, iid):
        raise Wrong(f"'{iid}' is no IID: write it as 00020400-0000-0000-C000-000000000046")
    if base not in ("IUnknown", "IDispatch"):
        if base not in interfaces:
            raise Wrong(f"its base {base} is not defined before it")
        base = interfaces[base]
    return Interface(name, uuid.UUID(iid).bytes_le, base, where)


def read_operation(line, interface, where):
    number, _, parameters = line.partition(" ")
    if not interface or not number.isdigit() or not parameters:
        raise Wrong("expected an interface, or an operation of one: its number and its parameters or 'none'")
    if int(number) != interface.slots():
        raise Wrong(f"the next operation of {interface.name} is number {interface.slots()}, not {number}")
    parameters = [] if parameters == "none" else [Parameter(text.strip()) for text in parameters.split(";")]
    interface.operations.append(Operation(interface, int(number), parameters, line, where))


# ---- The type format string: one walk over all parameters; an entry stands where the walk first needs it

FORMAT_CHARACTERS = {
    "FC_BYTE": 0x01, "FC_CHAR": 0x02, "FC_SHORT": 0x06, "FC_USHORT": 0x07, "FC_LONG": 0x08, "FC_ULONG": 0x09,
    "FC_FLOAT": 0x0A, "FC_HYPER": 0x0B, "FC_DOUBLE": 0x0C, "FC_RP": 0x11, "FC_UP": 0x12, "FC_OP": 0x13,
    "FC_STRUCT": 0x15, "FC_PSTRUCT": 0x16, "FC_CSTRUCT": 0x17, "FC_BOGUS_STRUCT": 0x1A, "FC_CARRAY": 0x1B,
    "FC_SMFARRAY": 0x1D, "FC_BOGUS_ARRAY": 0x21, "FC_ENCAPSULATED_UNION": 0x2A, "FC_NON_ENCAPSULATED_UNION": 0x2B,
    "FC_IP": 0x2F, "FC_POINTER": 0x36, "FC_NO_REPEAT": 0x46, "FC_VARIABLE_REPEAT": 0x48, "FC_FIXED_OFFSET": 0x49,
    "FC_PP": 0x4B, "FC_EMBEDDED_COMPLEX": 0x4C, "FC_CONSTANT_IID": 0x5A, "FC_END": 0x5B, "FC_PAD": 0x5C,
    "FC_USER_MARSHAL": 0xB4,
    "FC_ALLOCED_ON_STACK": 0x04, "FC_SIMPLE_POINTER": 0x08, "FC_POINTER_DEREF": 0x10,  # flags of a pointer
}

# Type of the automation library -> its row in the user-marshal table, its size in memory and the entry of its wire form
# without the pointer that the wire form of an in-value begins with.
AUTOMATION = {"BSTR": (0, 4, 16), "VARIANT": (1, 16, 1074), "LPSAFEARRAY": (2, 4, 982)}
PLATFORM_IIDS = {"IUnknown": "00000000-0000-0000-C000-000000000046",
                 "IDispatch": "00020400-0000-0000-C000-000000000046"}


def assemble(text, position):
    """The bytes of an entry, written as generator/automation-types.txt explains, that begins at the position."""
    data = bytearray()
    for word in text.split():
        if word.startswith("->"):
            data += struct.pack("<h", int(word[2:]) - position - len(data))
        elif word in FORMAT_CHARACTERS:
            data.append(FORMAT_CHARACTERS[word])
        elif word[-1] in "sl":
            width = {"s": 2, "l": 4}[word[-1]]
            data += (int(word[:-1], 0) % (1 << 8 * width)).to_bytes(width, "little")
        else:
            data.append(int(word, 0))
    return data


class TypeFormats:
    """Gives each parameter its `entry`, and the `value` entry by which the value itself is marshalled."""

    def __init__(self, interfaces, automation_types):
        self.data = bytearray(2)  # offset 0 names no type
        self.interfaces = interfaces
        self.automation = read_automation(automation_types)
        self.single = {}  # kind -> its only entry and value entry
        self.shared = {}  # entry -> the kind and the IID that a parameter must have to name it
        self.named = {}   # (interface, kind, IID) -> the entry that the interface's parameters name

    def append(self, text):
        offset = len(self.data)
        self.data += assemble(text, offset)
        return offset

    def place(self, interface, parameter):
        if parameter.is_interface:
            parameter.entry = parameter.value = self.interface_entry(interface, parameter)
            return
        if parameter.kind.code and not parameter.out:  # its kind says all
            parameter.entry = parameter.value = 0
            return
        if parameter.kind_name not in self.single:
            self.single[parameter.kind_name] = self.append_single(parameter)
        parameter.entry, parameter.value = self.single[parameter.kind_name]

    def append_single(self, parameter):
        if parameter.kind.code:
            entry = self.append(f"FC_RP 0x0C {parameter.kind.code} FC_PAD")
            return entry, entry
        if parameter.kind_name == "in BSTR*":
            if "in BSTR" not in self.single:
                raise Wrong("an 'in BSTR' must stand before the first 'in BSTR*'")
            value = self.single["in BSTR"][1]
            return self.append(f"FC_RP 0 ->{value}"), value
        row, size, wire = AUTOMATION[parameter.type]
        if parameter.out:
            deref = 4 if parameter.type == "LPSAFEARRAY" else 0
            entry = self.append(f"FC_RP FC_ALLOCED_ON_STACK ->{len(self.data) + 8 + deref}")
            pointer = len(self.data)
            if deref:
                self.append(f"FC_OP FC_POINTER_DEREF ->{pointer + 4}")
            self.append(f"FC_OP 0 ->{wire}")
        else:
            pointer = self.append_automation(parameter.type)
        value = self.append(f"FC_USER_MARSHAL 0x83 {row}s {size}s 0s ->{pointer}")
        return (entry if parameter.out else value), value

    def append_automation(self, block):
        first = len(self.data)
        for offset, entry in self.automation[block]:
            if self.append(entry) != offset:
                raise Wrong(f"the wire form of {block} would come to stand at {first}, where nothing finds it")
        return first

    def interface_entry(self, interface, parameter):
        kind, iid, end = parameter.kind_name, self.iid(parameter.type), len(self.data)
        if parameter.listed != end:
            if self.shared.get(parameter.listed) != (kind, iid):
                raise Wrong(f"@{parameter.listed} is no entry of '{kind}' for {parameter.type}; "
                            f"a new one stands at @{end}")
        elif kind == "in interface*":
            self.append_interface_pointer(iid)
        elif kind == "in interface**":
            pointer = self.named.get((interface, "out interface**", iid))
            if not pointer:
                raise Wrong(f"an 'out {parameter.type}**' of the same interface must stand before it")
            self.append(f"FC_RP FC_POINTER_DEREF ->{pointer + 4}")
        elif (interface, "in interface*", iid) in self.named:
            self.append(f"FC_RP 0x14 ->{self.named[interface, 'in interface*', iid]}")
        else:
            self.append(f"FC_RP 0x14 ->{end + 4}")
            self.append_interface_pointer(iid)
        self.shared[parameter.listed] = kind, iid
        self.named.setdefault((interface, kind, iid), parameter.listed)
        return parameter.listed

    def append_interface_pointer(self, iid):
        self.shared[len(self.data)] = "in interface*", iid
        self.append("FC_IP FC_CONSTANT_IID " + " ".join(map(str, iid)))

    def iid(self, name):
        if name in self.interfaces:
            return self.interfaces[name].iid
        text = PLATFORM_IIDS.get(name, name.strip("{}"))
        if not re.fullmatch(IID_PATTERN, text):
            raise Wrong(f"{name} is not defined")
        return uuid.UUID(text).bytes_le


def read_automation(path):
    blocks = {}
    for line in path.read_text().splitlines():
        line = line.partition("#")[0].strip()
        if line.isalpha():
            entries = blocks[line] = []
        elif line:
            offset, _, entry = line.partition(" ")
            entries.append((int(offset), entry))
    return blocks


# ---- The procedure format string: one entry for each distinct description of a parameter list

class ProcedureFormats:
    def __init__(self):
        self.data = bytearray()
        self.entries = {}

    def place(self, operation):
        entry = bytearray()
        for parameter in operation.parameters:
            if parameter.out:
                entry += struct.pack("<BBH", 0x51, 1, parameter.entry)  # FC_OUT_PARAM
            elif parameter.kind.code:
                entry += bytes((0x4E, parameter.kind.code))             # FC_IN_PARAM_BASETYPE
            else:
                entry += struct.pack("<BBH", 0x4D, parameter.kind.words, parameter.entry)  # FC_IN_PARAM
        entry = bytes(entry + b"\x53\x08")  # FC_RETURN_PARAM_BASETYPE: the HRESULT, a long
        if entry not in self.entries:
            self.entries[entry] = len(self.data)
            self.data += entry
        operation.format = self.entries[entry]


# ---- The C++ files

def hexadecimal(data):
    rows = (data[i:i + 24] for i in range(0, len(data), 24))
    return ",\n    ".join(", ".join(f"0x{byte:02X}" for byte in row) for row in rows)


def formats_file(types, procedures):
    def string(name, data):
        data = data + bytes(1)
        data += bytes(-(len(data) + 2) % 4)
        return f"extern const FormatString {name} = {{{{0, 0}}, {{\n    {hexadecimal(data)}}}}};\n"
    return ('// Both format strings.\n#include "frame/descriptor.h"\n\n'
            + string("procedureFormats", procedures.data) + "\n" + string("typeFormats", types.data))


def interfaces_file(interfaces):
    """One line an interface, sorted by IID: what frame/interfaces.cpp makes its lists of."""
    lines = ["// INTERFACE(name, its tables, the base whose operations the platform serves)"]
    for interface in sorted(interfaces.values(), key=lambda interface: interface.iid):
        base = "&IID_IDispatch" if interface.root() == "IDispatch" else "nullptr"
        lines.append(f"INTERFACE({interface.name}, {interface.form()}Tables<{interface.slots()}>, {base})")
    return "\n".join(lines) + "\n#undef INTERFACE\n"


def definitions_file(interfaces):
    """The routines and tables of the interfaces that one file defines."""
    inherited = {operation.name: operation for interface in interfaces for operation in interface.served()
                 if operation.interface not in interfaces}
    parts = [f'#include "frame/tables.h"\n\nstatic_assert(MostWords == {MOST_WORDS});\n']
    parts += [f"{proxy_signature(operation)};\n{stub_signature(operation)};\n" for operation in inherited.values()]
    for interface in interfaces:
        parts += [f"\n// {interface.name}\n"]
        parts += [routines(operation) for operation in interface.operations]
        parts += [tables(interface)]
    return "".join(parts)


def argument_names(operation):
    return [f"a{i}" for i in range(operation.arguments)]


def proxy_signature(operation):
    words = ", ".join("Word " + name for name in argument_names(operation))
    return f'extern "C" HRESULT __stdcall {operation.name}_Proxy({words})'


def stub_signature(operation):
    return (f'extern "C" void __stdcall {operation.name}_Stub'
            "(IRpcStubBuffer* stub, IRpcChannelBuffer* channel, RPC_MESSAGE* message, uint32_t* phase)")


def routines(operation):
    arguments = ", ".join([operation.name] + argument_names(operation))
    return (f"// {operation.line}\n"
            f"static const Operation {operation.name} = {{{description(operation)}}};\n"
            f"{proxy_signature(operation)} {{ return CallProxy({arguments}); }}\n"
            f"{stub_signature(operation)} {{ CallStub({operation.name}, stub, channel, message, phase); }}\n")


def description(operation):
    """The constants of an operation, as frame/operation.h lays them out."""
    ins = [parameter for parameter in operation.parameters if not parameter.out]
    outs = [parameter for parameter in operation.parameters if parameter.out]
    request = sum(parameter.kind.share for parameter in ins)
    reply = sum(parameter.kind.share for parameter in outs) + RESULT_SHARE
    rows = ", ".join(f"{{{p.kind.steps}, {p.argument}, {p.place}, {p.entry}, {p.value}}}" for p in ins + outs)
    return (f"{operation.format}, {reply}, {request}, {operation.number}, {operation.arguments}, {operation.words}, "
            f"{len(ins)}, {len(ins + outs)}, {{{rows}}}")


def tables(interface):
    name, slots, form, served = interface.name, interface.slots(), interface.form(), interface.served()
    first, second, third, *rest = struct.unpack("<IHH8B", interface.iid)
    iid = f"0x{first:08X}, 0x{second:04X}, 0x{third:04X}, {{{', '.join(f'0x{byte:02X}' for byte in rest)}}}"

    linkage = "extern " if form == "Plain" else ""  # C++ keeps a constant to its own file unless told otherwise

    def entries(kind, items):  # behind those of the operations that the platform serves
        return f"{form.upper()}_{kind} " + ", ".join(map(str, items))

    return f"""\
static const IID {name}_IID = {{{iid}}};
static const PRPC_STUB_FUNCTION {name}_Dispatch[] = {{{entries("STUBS", (f"{o.name}_Stub" for o in served))}}};
static const uint16_t {name}_Formats[] = {{{entries("FORMATS", (o.format for o in served))}}};
static const MIDL_SERVER_INFO {name}_Server = SERVER_INFO({name}_Formats);
{linkage}{form}Tables<{slots}> {name}_Tables = {{
    &{name}_IID,
    {{{entries("PROXIES", (f"ADDRESS({o.name}_Proxy)" for o in served))}}},
    {{&{name}_IID, &{name}_Server, {slots}, {name}_Dispatch - 3, {form.upper()}_STUB_BUFFER}}}};
"""


# ---- From definitions to files

def write(path, text):
    if not path.exists() or path.read_text() != text:
        path.write_text(text)


def main(output, paths):
    interfaces = read_definitions(paths)
    types = TypeFormats(interfaces, Path(__file__).with_name("automation-types.txt"))
    procedures = ProcedureFormats()
    for interface in interfaces.values():
        for operation in interface.operations:
            try:
                for parameter in operation.parameters:
                    types.place(interface, parameter)
            except Wrong as reason:
                raise Wrong(f"{operation.where}: {reason}") from None
            procedures.place(operation)

    output.mkdir(parents=True, exist_ok=True)
    write(output / "formats.cpp", formats_file(types, procedures))
    write(output / "interfaces.inc", interfaces_file(interfaces))
    for path in paths:
        defined = [interface for interface in interfaces.values() if interface.where.startswith(f"{path}:")]
        write(output / f"{Path(path).parent.name}.cpp", definitions_file(defined))


if __name__ == "__main__":
    if len(sys.argv) < 3:
        sys.exit(__doc__.strip())
    try:
        main(Path(sys.argv[1]), sys.argv[2:])
    except (Wrong, OSError) as reason:
        sys.exit(str(reason))
