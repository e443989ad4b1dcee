// The module in which Windows has each operation. Not read from platform/*.def, whose faults it is to show.
#include "standin/imports.h"
#include "platform/platform.h"

// Builds a lookup table from import names to the addresses of functions linked into this program.
// The macros spell the keys as ImportName in the loader does, so JoinImports finds an entry by
// exact string comparison, and a key that differs by one character or by case makes the load fail.
// The handler below is declared without parameters because just its address is taken here, and C
// linkage keeps its name unmangled for the linker.
extern "C" int _except_handler3();

#define NAMED(module, name) {module " " #name, reinterpret_cast<const void*>(name)}
#define RPC(name) NAMED("RPCRT4.dll", name)
// The key holds the ordinal and not the function's name, so nothing but this table ties the two
// together: AUTOMATION(283, BSTR_UserSize) gives "OLEAUT32.dll @283".
#define AUTOMATION(ordinal, name) {"OLEAUT32.dll @" #ordinal, reinterpret_cast<const void*>(name)}

const std::map<std::string, const void*>& PlatformOperations() {
    // Built at the first call, which C++ guards against concurrent callers, and constant from then
    // on, so the returned reference stays valid.
    static const std::map<std::string, const void*> operations = {
        NAMED("KERNEL32.dll", DisableThreadLibraryCalls),
        NAMED("msvcrt.dll", _except_handler3),

        AUTOMATION(283, BSTR_UserSize),             AUTOMATION(284, BSTR_UserMarshal),
        AUTOMATION(285, BSTR_UserUnmarshal),        AUTOMATION(286, BSTR_UserFree),
        AUTOMATION(287, VARIANT_UserSize),          AUTOMATION(288, VARIANT_UserMarshal),
        AUTOMATION(289, VARIANT_UserUnmarshal),     AUTOMATION(290, VARIANT_UserFree),
        AUTOMATION(291, LPSAFEARRAY_UserSize),      AUTOMATION(292, LPSAFEARRAY_UserMarshal),
        AUTOMATION(293, LPSAFEARRAY_UserUnmarshal), AUTOMATION(294, LPSAFEARRAY_UserFree),

        RPC(NdrProxyInitialize), RPC(NdrProxyGetBuffer), RPC(NdrProxySendReceive), RPC(NdrProxyFreeBuffer),
        RPC(NdrProxyErrorHandler), RPC(NdrStubInitialize), RPC(NdrStubGetBuffer), RPC(NdrStubForwardingFunction),
        RPC(NdrConvert), RPC(RpcRaiseException), RPC(NdrOleAllocate), RPC(NdrOleFree),

        RPC(NdrUserMarshalBufferSize), RPC(NdrPointerBufferSize), RPC(NdrInterfacePointerBufferSize),
        RPC(NdrUserMarshalMarshall),   RPC(NdrPointerMarshall),   RPC(NdrInterfacePointerMarshall),
        RPC(NdrUserMarshalUnmarshall), RPC(NdrPointerUnmarshall), RPC(NdrInterfacePointerUnmarshall),
        RPC(NdrUserMarshalFree),       RPC(NdrPointerFree),       RPC(NdrInterfacePointerFree),
        RPC(NdrSimpleTypeMarshall), RPC(NdrSimpleTypeUnmarshall), RPC(NdrClearOutParameters),

        RPC(IUnknown_QueryInterface_Proxy), RPC(IUnknown_AddRef_Proxy), RPC(IUnknown_Release_Proxy),

        RPC(CStdStubBuffer_QueryInterface), RPC(CStdStubBuffer_AddRef), RPC(CStdStubBuffer_Connect),
        RPC(CStdStubBuffer_Disconnect), RPC(CStdStubBuffer_Invoke), RPC(CStdStubBuffer_IsIIDSupported),
        RPC(CStdStubBuffer_CountRefs), RPC(CStdStubBuffer_DebugServerQueryInterface),
        RPC(CStdStubBuffer_DebugServerRelease), RPC(NdrCStdStubBuffer_Release), RPC(NdrCStdStubBuffer2_Release),

        RPC(NdrDllGetClassObject), RPC(NdrDllCanUnloadNow), RPC(NdrDllRegisterProxy), RPC(NdrDllUnregisterProxy),
    };
    return operations;
}
