// The module's entry points and its only state: the module handle and the factory object.
#include "frame/interfaces.h"

static void* module;
static CStdPSFactoryBuffer factory;

// The factory's class identifier is the IID of the first interface.
static const CLSID* FactoryClass() {
    const CInterfaceStubVtbl* first = proxyFileList[0]->pStubVtblList[0];
    return first ? first->piid : nullptr;
}

extern "C" {

int32_t __stdcall DllMain(void* instance, uint32_t reason, void*) {
    if (reason == DLL_PROCESS_ATTACH) {
        module = instance;
        DisableThreadLibraryCalls(module);
    }
    return 1;
}

HRESULT __stdcall DllCanUnloadNow() { return NdrDllCanUnloadNow(&factory); }

HRESULT __stdcall DllGetClassObject(const CLSID* classId, const IID* iid, void** object) {
    return NdrDllGetClassObject(classId, iid, object, proxyFileList, FactoryClass(), &factory);
}

HRESULT __stdcall DllRegisterServer() { return NdrDllRegisterProxy(module, proxyFileList, FactoryClass()); }

HRESULT __stdcall DllUnregisterServer() { return NdrDllUnregisterProxy(module, proxyFileList, FactoryClass()); }

void __stdcall GetProxyDllInfo(const ProxyFileInfo* const** list, const CLSID** classId) {
    *list = proxyFileList;
    *classId = FactoryClass();
}

// The Release entries of the stub vtables.
uint32_t __stdcall CStdStubBuffer_Release(IRpcStubBuffer* stub) { return NdrCStdStubBuffer_Release(stub, &factory); }

uint32_t __stdcall CStdStubBuffer2_Release(IRpcStubBuffer* stub) { return NdrCStdStubBuffer2_Release(stub, &factory); }

}
