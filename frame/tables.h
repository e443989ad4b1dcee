// The layout of an interface's tables and their fixed entries, which the generated files fill with routines.
#pragma once
#include "frame/descriptor.h"
#include "frame/routines.h"

// A proxy vtable and, directly behind it, the stub vtable.
template <unsigned slots>
struct InterfaceTables {
    const IID* piid;
    const void* proxy[slots];
    CInterfaceStubVtbl stub;
};

// For interfaces on IDispatch: the runtime completes the empty entries before it uses them.
template <unsigned slots>
using DelegatingTables = InterfaceTables<slots>;

// For interfaces on IUnknown: complete and constant.
template <unsigned slots>
using PlainTables = const InterfaceTables<slots>;

extern "C" uint32_t __stdcall CStdStubBuffer_Release(IRpcStubBuffer*);
extern "C" uint32_t __stdcall CStdStubBuffer2_Release(IRpcStubBuffer*);

#define ADDRESS(routine) reinterpret_cast<const void*>(routine)

// The first entries of an interface's lists, with the comma behind them: the operations that the platform serves.
#define PLAIN_PROXIES \
    ADDRESS(IUnknown_QueryInterface_Proxy), ADDRESS(IUnknown_AddRef_Proxy), ADDRESS(IUnknown_Release_Proxy),
#define PLAIN_STUBS
#define PLAIN_FORMATS
#define DELEGATING_PROXIES PLAIN_PROXIES nullptr, nullptr, nullptr, nullptr,
#define DELEGATING_STUBS \
    NdrStubForwardingFunction, NdrStubForwardingFunction, NdrStubForwardingFunction, NdrStubForwardingFunction,
#define DELEGATING_FORMATS 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,

#define PLAIN_STUB_BUFFER                                                                                      \
    {CStdStubBuffer_QueryInterface, CStdStubBuffer_AddRef, CStdStubBuffer_Release, CStdStubBuffer_Connect,     \
     CStdStubBuffer_Disconnect, CStdStubBuffer_Invoke, CStdStubBuffer_IsIIDSupported, CStdStubBuffer_CountRefs, \
     CStdStubBuffer_DebugServerQueryInterface, CStdStubBuffer_DebugServerRelease}
#define DELEGATING_STUB_BUFFER \
    {nullptr, nullptr, CStdStubBuffer2_Release, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr}

// The runtime indexes both per-operation tables by operation number; they begin with operation 3.
#define SERVER_INFO(formats) \
    {&stubDescriptor, nullptr, procedureFormats.entries, formats - 3, nullptr, nullptr, 0, nullptr}
