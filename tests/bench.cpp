// The values, objects and calls of the bench.
#include "tests/bench.h"
#include "standin/convert.h"
#include "standin/counts.h"
#include "standin/modules.h"
#include "standin/registry.h"

#include <map>
#include <random>

// ---- Values

namespace {

std::mt19937 generator;

uint16_t RandomType(uint16_t flags) {
    for (;;) {
        uint16_t vt = Random(VT_UINT + 1) | flags;
        if (CanTravel(vt)) return vt;
    }
}

void MakeRandomValue(uint16_t type, const IID& iid, void* value);

SAFEARRAY* RandomArray(uint16_t elementType) {
    SAFEARRAY* array = MakeArray(elementType, {{Random(4), -1}, {1 + Random(2), 5}});
    for (uint32_t i = 0; i < array->elementCount; i++) MakeRandomValue(elementType, IID_IDispatch, array->Element(i));
    return array;
}

void MakeRandomNumber(uint16_t type, void* value) {
    uint8_t bytes[16];
    for (uint8_t& byte : bytes) byte = Random(256);
    // Signalling NaNs, which a way through the floating-point unit would change.
    if (type == VT_R4 && Random(2)) memcpy(bytes + 2, "\xA0\x7F", 2);
    if (type == VT_R8 && Random(2)) memcpy(bytes + 6, "\xF4\x7F", 2);
    memcpy(value, bytes, ValueWidth(type));
}

void MakeRandomValue(uint16_t type, const IID& iid, void* value) {
    bool isNull = Random(4) == 0;
    if (type == VT_VARIANT) {
        *static_cast<VARIANT*>(value) = RandomVariant(RandomType(Random(4) * VT_ARRAY));
    } else if (type == VT_BSTR) {
        *static_cast<BSTR*>(value) = isNull ? nullptr : MakeString("characters", Random(11));
    } else if (type == VT_UNKNOWN || type == VT_DISPATCH) {
        *static_cast<AnyObject**>(value) = isNull ? nullptr : new AnyObject(iid);
    } else if (type & VT_ARRAY) {
        *static_cast<SAFEARRAY**>(value) = isNull ? nullptr : RandomArray(type & ~VT_ARRAY);
    } else {
        MakeRandomNumber(type, value);
    }
}

bool IsPointerToValue(const Parameter& parameter) {
    return parameter.type.ends_with(IsInterfacePointer(parameter) ? "**" : "*");
}

int CountWords(const Operation& operation, size_t parameterCount) {
    int words = 1;
    for (size_t i = 0; i < parameterCount; i++) words += ArgumentWords(operation.parameters[i]);
    return words;
}

}  // namespace

uint32_t Random(uint32_t limit) { return generator() % limit; }

uint16_t ValueType(const Parameter& parameter) {
    static const std::map<std::string, uint16_t> types = {
        {"char", VT_UI1},   {"short", VT_I2},  {"long", VT_I4},         {"float", VT_R4},          {"double", VT_R8},
        {"enum32", VT_INT}, {"BSTR", VT_BSTR}, {"VARIANT", VT_VARIANT}, {"LPSAFEARRAY", VT_ARRAY},
    };
    if (IsInterfacePointer(parameter)) return VT_UNKNOWN;
    return types.at(parameter.type.substr(0, parameter.type.find('*')));
}

void* ValueOf(const Operation& operation, size_t parameter, Word* arguments) {
    Word* argument = arguments + CountWords(operation, parameter);
    return IsPointerToValue(operation.parameters[parameter]) ? reinterpret_cast<void*>(*argument) : argument;
}

void MakeRandomValue(const Parameter& parameter, void* value) {
    uint16_t type = ValueType(parameter);
    if (parameter.type[0] == '{') {  // nobody serves this interface
        *static_cast<void**>(value) = nullptr;
    } else if (type == VT_ARRAY) {
        MakeRandomValue(RandomType(VT_ARRAY), {}, value);
    } else {
        MakeRandomValue(type, type == VT_UNKNOWN ? PointedIid(parameter) : IID(), value);
    }
}

VARIANT RandomVariant(uint16_t vt) {
    VARIANT variant = MakeVariant(vt);
    uint16_t type = vt & ~VT_BYREF;
    if (vt & VT_BYREF && Random(8)) variant.byref = NdrOleAllocate(ValueWidth(type));
    if (void* value = ValueOf(variant)) MakeRandomValue(type, IID_IDispatch, value);
    variant.vt = vt;  // which a decimal has overwritten
    return variant;
}

Arguments::Arguments(const Operation& operation) : operation(operation), places(operation.parameters.size()) {
    memset(words, Litter, sizeof words);  // above a char or a short, clients leave anything
    for (size_t i = 0; i < places.size(); i++) {
        const Parameter& parameter = operation.parameters[i];
        std::fill(places[i].begin() + ValueWidth(ValueType(parameter)), places[i].end(), Litter);
        if (IsPointerToValue(parameter)) words[CountWords(operation, i)] = reinterpret_cast<Word>(&places[i]);
        if (!parameter.isOut) MakeRandomValue(parameter, ValueOf(operation, i, words));
    }
}

Arguments::~Arguments() {
    for (size_t i = 0; i < places.size(); i++) {
        const Parameter& parameter = operation.parameters[i];
        void* value = IsPointerToValue(parameter) ? &places[i] : ValueOf(operation, i, words);
        FreeValue(ValueType(parameter), value);
        uint32_t behind = places[i].size() - ValueWidth(ValueType(parameter));
        EXPECT_EQ(std::ranges::count(places[i], Litter), behind) << "written behind value " << i;
    }
}

// ---- Objects

namespace {

constexpr int MostSlots = 256, ThunkSize = 16;

HRESULT __stdcall QueryObject(AnyObject* object, const IID& wanted, void** pointer) {
    bool isKnown = wanted == object->iid || wanted == IID_IUnknown;
    *pointer = isKnown ? object : nullptr;
    if (isKnown) object->references++;
    return isKnown ? S_OK : E_NOINTERFACE;
}

uint32_t __stdcall AddObjectReference(AnyObject* object) { return ++object->references; }

uint32_t __stdcall ReleaseObject(AnyObject* object) {
    int32_t left = --object->references;
    if (left == 0) delete object;
    return left;
}

}  // namespace

// Returns the result and, in the upper half, the bytes of arguments to remove.
extern "C" uint64_t ServeCall(int slot, Word* arguments) {
    auto object = reinterpret_cast<AnyObject*>(arguments[0]);
    const Operation& operation = OperationAt(*object->interface, slot);
    uint64_t bytes = CountWords(operation, operation.parameters.size()) * sizeof(Word);
    object->calls++;
    return bytes << 32 | static_cast<uint32_t>(object->serve(slot, arguments));
}

// What stands in the slots: each thunk tells its number.
extern "C" const uint8_t thunks[MostSlots][ThunkSize];
asm(R"(
    .p2align 4
thunks:
    .set slot, 0
    .rept 256  # MostSlots
    mov $slot, %eax
    jmp serve
    .p2align 4
    .set slot, slot + 1
    .endr
serve:
    lea 4(%esp), %ecx
    push %ecx
    push %eax
    call ServeCall
    add $8, %esp
    pop %ecx
    add %edx, %esp
    jmp *%ecx
)");

int32_t AnyObject::alive = 0;

AnyObject::AnyObject(const IID& iid) : iid(iid) {
    static const auto table = [] {
        std::array<const void*, MostSlots> slots;
        for (int i = 0; i < MostSlots; i++) slots[i] = thunks[i];
        slots[0] = reinterpret_cast<void*>(QueryObject);
        slots[1] = reinterpret_cast<void*>(AddObjectReference);
        slots[2] = reinterpret_cast<void*>(ReleaseObject);
        return slots;
    }();
    operations = table.data();
    alive++;
}

AnyObject::~AnyObject() { alive--; }

// ---- Calls

Bench::Bench(const Interface& interface) : interface(interface), server(new AnyObject(interface.iid)) {
    server->interface = &interface;
    server->serve = [&](int slot, Word* arguments) {
        const Operation& operation = OperationAt(interface, slot);
        for (size_t i = 0; i < operation.parameters.size(); i++) {
            const Parameter& parameter = operation.parameters[i];
            if (parameter.isOut) MakeRandomValue(parameter, ValueOf(operation, i, arguments));
        }
        return S_OK;
    };
    auto object = reinterpret_cast<IUnknown*>(server);
    IPSFactoryBuffer* factory;
    EXPECT_EQ(FindFactory(interface.iid, &factory), S_OK);
    EXPECT_EQ(factory->CreateStub(interface.iid, object, &stub), S_OK);
    EXPECT_EQ(factory->CreateProxy(nullptr, interface.iid, &proxyBuffer, &proxy), S_OK);
    factory->Release();
    proxyBuffer->Connect(this);
}

Bench::~Bench() {
    ::Release(static_cast<IUnknown*>(proxy));
    proxyBuffer->Release();
    stub->Release();
    EXPECT_EQ(server->references, 1);
    ReleaseObject(server);
}

HRESULT Bench::Call(int slot, Arguments& arguments) {
    const Operation& operation = arguments.operation;
    for (size_t i = 0; i < operation.parameters.size(); i++) {
        const Parameter& parameter = operation.parameters[i];
        void* value = ValueOf(operation, i, arguments.words);
        if (parameter.isOut && value) memset(value, Litter, ValueWidth(ValueType(parameter)));  // as clients leave it
    }
    arguments.words[0] = reinterpret_cast<Word>(proxy);
    const void* routine = static_cast<IUnknown*>(proxy)->lpVtbl[slot];
    return CallWithWords(routine, arguments.words, CountWords(operation, operation.parameters.size()));
}

HRESULT Bench::GetBuffer(RPC_MESSAGE* message, const IID& iid) {
    if (buffersLeft-- == 0) return E_OUTOFMEMORY;
    room = message->BufferLength;
    return BufferChannel::GetBuffer(message, iid);
}

uint8_t* Bench::MakeForeign(const RPC_MESSAGE& message, bool isReply) {
    const MIDL_SERVER_INFO& server = *StubOf(interface).pServerInfo;
    return ConvertMessage(message.Buffer, message.Buffer + message.BufferLength, isReply, Conversion::ToForeign,
                          server.ProcString + server.FmtStringOffset[message.ProcNum], server.pStubDesc->pFormatTypes);
}

HRESULT Bench::Pass(RPC_MESSAGE* message, bool isReply, const Watcher& watcher) {
    EXPECT_LE(message->BufferLength, room);
    if (isForeign) {
        EXPECT_EQ(MakeForeign(*message, isReply), message->Buffer + message->BufferLength);
    }
    constexpr uint32_t meaningless = 0xABCD0000;  // the upper half of a representation
    message->DataRepresentation = isForeign ? meaningless : meaningless | NDR_LOCAL_DATA_REPRESENTATION;
    return watcher ? watcher(message) : S_OK;
}

HRESULT Bench::SendReceive(RPC_MESSAGE* message, uint32_t*) {
    HRESULT result = Pass(message, false, onRequest);
    if (result < 0) return result;
    uint8_t* request = message->Buffer;
    if (Guarded([&] { result = stub->Invoke(message, this); })) return RPC_E_SERVERFAULT;
    if (result < 0) return result;
    ::FreeBuffer(request);
    return Pass(message, true, onReply);
}

// ---- Tests

void LibraryTest::SetUp() {
    PrepareThread();
    generator.seed(1);
    NewRegistry();
    ASSERT_EQ(CallExport(libraryPath, "DllRegisterServer"), S_OK);
    outstanding = counts.Outstanding();
}

void LibraryTest::TearDown() {
    EXPECT_EQ(counts.Outstanding(), outstanding);
    EXPECT_EQ(AnyObject::alive, 0);
}
