// Holds the built DLL, its headers and the tables in it, against the definitions of the interfaces.
#include "standin/image.h"
#include "standin/imports.h"
#include "tests/tables.h"

#include <array>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <set>

namespace {

template <typename Record>
const Record* At(uint32_t address) {
    return reinterpret_cast<const Record*>(Image() + address);
}

const ImageHeader& Header() { return *At<ImageHeader>(At<DosHeader>(0)->imageHeader); }

// Tables may lead to a platform operation through the linker's jump to its import.
const void* Target(const void* routine) {
    auto code = static_cast<const uint8_t*>(routine);
    if (!code || code[0] != 0xFF || code[1] != 0x25) return routine;
    return **reinterpret_cast<const void* const* const*>(code + 2);
}
template <typename Result, typename... Arguments>
const void* Target(Result(__stdcall* routine)(Arguments...)) {
    return Target(reinterpret_cast<const void*>(routine));
}

bool IsWritable(const void* place) {
    static const std::map<uintptr_t, bool> pages = [] {  // by the end of each mapping
        std::map<uintptr_t, bool> pages;
        std::ifstream mappings("/proc/self/maps");
        for (std::string line; std::getline(mappings, line);) {
            unsigned long start, end;
            char writable;
            if (sscanf(line.c_str(), "%lx-%lx %*c%c", &start, &end, &writable) == 3) pages[end] = writable == 'w';
        }
        return pages;
    }();
    return pages.upper_bound(reinterpret_cast<uintptr_t>(place))->second;
}

TEST(Image, IsADllOfTheExpectedSections) {
    EXPECT_EQ(Header().machine, MachineI386);
    EXPECT_TRUE(Header().characteristics & IsDll);
    EXPECT_EQ(Header().subsystem, WindowsSubsystem);
    EXPECT_EQ(Header().dllCharacteristics, IsMovable | RunsNoData) << "others ask for a signature, a container or more";
    std::set<std::string> names;
    auto sections = reinterpret_cast<const SectionHeader*>(&Header() + 1);
    for (int i = 0; i < Header().sectionCount; i++) {
        std::string name(sections[i].name, strnlen(sections[i].name, 8));
        names.insert(name);
        if (name != ".orpc") continue;
        EXPECT_EQ(reinterpret_cast<const void*>(File().pIIDLookupRtn), At<void>(sections[i].address));
        EXPECT_LT(sections[i].size, 1024u) << "there is more in .orpc than IID_Lookup";
    }
    // A .CRT or .tls section would need code that nobody runs at load.
    EXPECT_EQ(names, (std::set<std::string>{".text", ".orpc", ".rdata", ".data", ".rsrc", ".reloc"}));
}

TEST(Image, ExportsItsFiveOperations) {
    auto exports = At<ExportDirectory>(Header().exports.address);
    EXPECT_STREQ(At<char>(exports->module), "VOZEZ.dll");
    EXPECT_EQ(exports->functionCount, 5u);
    std::map<int, std::string> names;
    for (uint32_t i = 0; i < exports->nameCount; i++) {
        int ordinal = exports->ordinalBase + At<uint16_t>(exports->nameOrdinals)[i];
        names[ordinal] = At<char>(At<uint32_t>(exports->names)[i]);
    }
    EXPECT_EQ(names, (std::map<int, std::string>{{1, "DllCanUnloadNow"},
                                                 {2, "DllGetClassObject"},
                                                 {3, "DllRegisterServer"},
                                                 {4, "DllUnregisterServer"},
                                                 {5, "GetProxyDllInfo"}}));
}

// The loader has refused whatever else it imports.
TEST(Image, ImportsTheOperationsOfThePlatform) {
    std::set<std::string> found;
    for (auto imports = At<ImportDescriptor>(Header().imports.address); imports->names; imports++) {
        for (auto import = At<uint32_t>(imports->names); *import; import++)
            found.insert(ImportName(Image(), *imports, *import));
    }
    for (const auto& [name, address] : PlatformOperations()) EXPECT_TRUE(found.contains(name)) << name;
}

TEST(Image, AcceptsEveryOtherNotification) {
    for (uint32_t reason : {0, 2, 3}) EXPECT_TRUE(CallEntryPoint(Image(), reason)) << reason;
}

TEST(Image, AnswersOnlyForItsFactory) {
    const struct {
        CLSID clsid;
        IID iid;
        HRESULT result;
    } cases[] = {
        {IID_IPSFactoryBuffer, IID_IPSFactoryBuffer, CLASS_E_CLASSNOTAVAILABLE},
        {*Info().factory, IID_IDispatch, E_NOINTERFACE},
    };
    void* getClassObject = FindExport(LoadModule(libraryPath), "DllGetClassObject");  // it completes the tables
    for (const auto& [clsid, iid, result] : cases) {
        void* object = &object;
        EXPECT_EQ(HRESULT(CallLibrary(getClassObject, &clsid, &iid, &object)), result);
        EXPECT_EQ(object, nullptr);
    }
}

// The keys of a version block and of the blocks in it.
void CollectKeys(const uint8_t* block, std::vector<std::string>& keys) {
    auto [length, valueLength, isText] = *reinterpret_cast<const std::array<uint16_t, 3>*>(block);
    auto key = reinterpret_cast<const char16_t*>(block + 6);
    size_t keyLength = std::char_traits<char16_t>::length(key);
    keys.emplace_back(key, key + keyLength);
    auto aligned = [](size_t place) { return (place + 3) & ~3; };
    size_t place = aligned(aligned(6 + 2 * (keyLength + 1)) + valueLength * (isText ? 2 : 1));
    for (; place < length; place = aligned(place + *reinterpret_cast<const uint16_t*>(block + place))) {
        CollectKeys(block + place, keys);
    }
}

TEST(Image, DescribesItsVersion) {
    ASSERT_NE(Header().resources.size, 0u);
    struct Directory {
        uint32_t reserved[3];
        uint16_t namedCount, count;
        uint32_t id, offset;
    };
    uint32_t offset = 0;
    for (uint32_t id : {16, 1, 1033}) {  // type, identifier, language: there is one resource only
        auto directory = At<Directory>(Header().resources.address + (offset & 0x7FFFFFFF));
        EXPECT_EQ(directory->namedCount + directory->count, 1);
        EXPECT_EQ(directory->id, id);
        offset = directory->offset;
    }
    auto version = At<uint8_t>(*At<uint32_t>(Header().resources.address + offset));
    EXPECT_EQ(*reinterpret_cast<const uint32_t*>(version + 40 + 32), 4u) << "it is for 32-bit Windows";
    EXPECT_EQ(*reinterpret_cast<const uint32_t*>(version + 40 + 36), 2u) << "it is a DLL";
    std::vector<std::string> keys;
    CollectKeys(version, keys);
    EXPECT_EQ(keys, (std::vector<std::string>{
                        "VS_VERSION_INFO", "StringFileInfo", "040904E4", "CompanyName", "FileDescription",
                        "FileVersion", "InternalName", "LegalCopyright", "LegalTrademarks", "OriginalFilename",
                        "ProductName", "ProductVersion", "VarFileInfo", "Translation"}));
}

TEST(Tables, ListEveryInterfaceInTheOrderOfTheIids) {
    const ProxyFileInfo& file = File();
    const size_t count = Interfaces().size();
    EXPECT_EQ(Info().files[1], nullptr);
    EXPECT_EQ(Info().factory, file.pStubVtblList[0]->piid);
    ASSERT_EQ(file.TableSize, count);
    EXPECT_EQ(file.TableVersion, 1);
    const void* const ends[] = {file.pProxyVtblList[count], file.pStubVtblList[count], file.pNamesArray[count],
                                file.pDelegatedIIDs[count], file.pAsyncIIDLookup};
    for (const void* end : ends) EXPECT_EQ(end, nullptr);

    for (const Interface& interface : Interfaces()) {
        SCOPED_TRACE(interface.name);
        int position = PositionOf(interface);
        EXPECT_EQ(*ProxyOf(interface).piid, interface.iid);
        EXPECT_EQ(StubOf(interface).piid, ProxyOf(interface).piid);
        EXPECT_EQ(file.pNamesArray[position], interface.name);
        const IID* delegated = file.pDelegatedIIDs[position];
        ASSERT_EQ(delegated != nullptr, interface.isDispatch);
        if (delegated) {
            EXPECT_EQ(*delegated, IID_IDispatch);
        }
        if (position > 0) {
            EXPECT_LT(memcmp(file.pProxyVtblList[position - 1]->piid, &interface.iid, sizeof(IID)), 0);
        }
    }
}

TEST(Tables, LookupFindsEveryIidAndNoOther) {
    int32_t index;
    for (const Interface& interface : Interfaces()) {
        index = -7;
        EXPECT_EQ(File().pIIDLookupRtn(&interface.iid, &index), 1);
        EXPECT_EQ(index, PositionOf(interface));
        for (size_t bit = 0; bit < 8 * sizeof(IID); bit++) {
            IID other = interface.iid;
            reinterpret_cast<uint8_t*>(&other)[bit / 8] ^= 1 << bit % 8;
            auto isOther = [&](const Interface& known) { return known.iid == other; };
            if (std::any_of(Interfaces().begin(), Interfaces().end(), isOther)) continue;
            index = -7;
            ASSERT_EQ(File().pIIDLookupRtn(&other, &index), 0) << interface.name << " with bit " << bit << " changed";
            ASSERT_EQ(index, -7);
        }
    }
    for (int byte : {0x00, 0xFF}) {
        IID outside;
        memset(&outside, byte, sizeof outside);
        EXPECT_EQ(File().pIIDLookupRtn(&outside, &index), 0);
    }
}

TEST(Tables, LeadEverySlotToItsRoutine) {
    const void* const plainOperations[] = {
        Target(CStdStubBuffer_QueryInterface), Target(CStdStubBuffer_AddRef),
        Target(StubOf(InterfaceNamed("VRNInterface7")).Vtbl.Release), Target(CStdStubBuffer_Connect),
        Target(CStdStubBuffer_Disconnect), Target(CStdStubBuffer_Invoke),
        Target(CStdStubBuffer_IsIIDSupported), Target(CStdStubBuffer_CountRefs),
        Target(CStdStubBuffer_DebugServerQueryInterface), Target(CStdStubBuffer_DebugServerRelease)};
    const void* const delegatingOperations[10] = {
        nullptr, nullptr, Target(StubOf(InterfaceNamed("VRNInterface0")).Vtbl.Release)};
    EXPECT_NE(plainOperations[2], delegatingOperations[2]);

    std::set<const void*> routines;
    size_t operationCount = 0;
    for (const Interface& interface : Interfaces()) {
        SCOPED_TRACE(interface.name);
        operationCount += interface.operations.size();
        const CInterfaceProxyVtbl& proxy = ProxyOf(interface);
        const CInterfaceStubVtbl& stub = StubOf(interface);
        EXPECT_EQ(Target(proxy.Vtbl[0]), Target(IUnknown_QueryInterface_Proxy));
        EXPECT_EQ(Target(proxy.Vtbl[1]), Target(IUnknown_AddRef_Proxy));
        EXPECT_EQ(Target(proxy.Vtbl[2]), Target(IUnknown_Release_Proxy));
        ASSERT_EQ(int(stub.DispatchTableCount), interface.slots);
        for (int slot = 3; slot < interface.FirstRoutine(); slot++) {
            EXPECT_EQ(proxy.Vtbl[slot], nullptr);
            EXPECT_EQ(Target(stub.pDispatchTable[slot]), Target(NdrStubForwardingFunction));
        }
        for (int slot = interface.FirstRoutine(); slot < interface.slots; slot++) {
            const Interface& declaring = DeclaringInterface(interface, slot);
            EXPECT_EQ(proxy.Vtbl[slot], ProxyOf(declaring).Vtbl[slot]);
            EXPECT_EQ(stub.pDispatchTable[slot], StubOf(declaring).pDispatchTable[slot]);
            routines.insert(proxy.Vtbl[slot]);
            routines.insert(reinterpret_cast<const void*>(stub.pDispatchTable[slot]));
        }
        auto operations = reinterpret_cast<const void* const*>(&stub.Vtbl);
        for (int i = 0; i < 10; i++) {
            EXPECT_EQ(Target(operations[i]), (interface.isDispatch ? delegatingOperations : plainOperations)[i]);
        }
    }
    EXPECT_EQ(routines.size(), 2 * operationCount) << "operations share a routine";
}

// An interface with only the operations of IUnknown has empty per-operation tables, which lie nowhere.
std::vector<const void*> ConstantTables(const Interface& interface) {
    const CInterfaceStubVtbl& stub = StubOf(interface);
    if (interface.slots == 3) return {stub.piid, stub.pServerInfo};
    return {stub.piid, stub.pServerInfo, stub.pDispatchTable + 3, stub.pServerInfo->FmtStringOffset + 3};
}

TEST(Tables, DescribeTheServerAndItsTypes) {
    std::set<const void*> tables;
    const MIDL_SERVER_INFO& first = *StubOf(Interfaces()[0]).pServerInfo;
    for (const Interface& interface : Interfaces()) {
        const CInterfaceStubVtbl& stub = StubOf(interface);
        MIDL_SERVER_INFO expected = {};
        expected.pStubDesc = first.pStubDesc;
        expected.ProcString = first.ProcString;
        expected.FmtStringOffset = stub.pServerInfo->FmtStringOffset;
        EXPECT_EQ(memcmp(stub.pServerInfo, &expected, sizeof expected), 0) << interface.name;
        std::vector<const void*> own = ConstantTables(interface);
        own.insert(own.end(), {&stub, &ProxyOf(interface)});
        for (const void* table : own) EXPECT_TRUE(tables.insert(table).second) << interface.name << " shares a table";
    }

    const MIDL_STUB_DESC& descriptor = *first.pStubDesc;
    EXPECT_EQ(Target(descriptor.pfnAllocate), Target(NdrOleAllocate));
    EXPECT_EQ(Target(descriptor.pfnFree), Target(NdrOleFree));
    MIDL_STUB_DESC expected = {};
    expected.pfnAllocate = descriptor.pfnAllocate;
    expected.pfnFree = descriptor.pfnFree;
    expected.pFormatTypes = descriptor.pFormatTypes;
    expected.fCheckBounds = 1;
    expected.Version = 0x20000;
    expected.MIDLVersion = 0x600015B;
    expected.aUserMarshalQuadruple = descriptor.aUserMarshalQuadruple;
    expected.mFlags = 1;
    EXPECT_EQ(memcmp(&descriptor, &expected, sizeof expected), 0);

    const void* const userMarshal[] = {
        Target(BSTR_UserSize), Target(BSTR_UserMarshal), Target(BSTR_UserUnmarshal), Target(BSTR_UserFree),
        Target(VARIANT_UserSize), Target(VARIANT_UserMarshal), Target(VARIANT_UserUnmarshal), Target(VARIANT_UserFree),
        Target(LPSAFEARRAY_UserSize), Target(LPSAFEARRAY_UserMarshal), Target(LPSAFEARRAY_UserUnmarshal),
        Target(LPSAFEARRAY_UserFree)};
    auto found = reinterpret_cast<const void* const*>(descriptor.aUserMarshalQuadruple);
    for (size_t i = 0; i < std::size(userMarshal); i++) EXPECT_EQ(Target(found[i]), userMarshal[i]) << i;
}

// The runtime completes the tables of the interfaces that delegate to IDispatch; the others must withstand a write.
TEST(Tables, AreConstantWhereNobodyMayWrite) {
    const ProxyFileInfo& file = File();
    const MIDL_SERVER_INFO& server = *StubOf(Interfaces()[0]).pServerInfo;
    const void* const constants[] = {&file, file.pNamesArray, server.pStubDesc, server.ProcString,
                                     server.pStubDesc->pFormatTypes, server.pStubDesc->aUserMarshalQuadruple};
    for (const void* constant : constants) EXPECT_FALSE(IsWritable(constant)) << constant;
    const void* const variables[] = {Info().files, file.pProxyVtblList, file.pStubVtblList, file.pDelegatedIIDs,
                                     file.pNamesArray[0]};
    for (const void* variable : variables) EXPECT_TRUE(IsWritable(variable)) << variable;
    for (const Interface& interface : Interfaces()) {
        SCOPED_TRACE(interface.name);
        const CInterfaceStubVtbl& stub = StubOf(interface);
        EXPECT_EQ(IsWritable(&stub), interface.isDispatch);
        EXPECT_EQ(IsWritable(&ProxyOf(interface)), interface.isDispatch);
        for (const void* constant : ConstantTables(interface)) EXPECT_FALSE(IsWritable(constant));
    }
}

}  // namespace
