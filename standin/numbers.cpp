// The platform's numbers, said a second time: the stand-in shares platform.h with the library, so a wrong one there
// would suit both sides.
#include "platform/platform.h"

// Compares constants and record layouts from platform.h with literal values while compiling, so a
// mismatch stops the build and nothing here runs. RECORD opens a scope in which Record names the
// type under test, and FIELD and WORD check offsets and widths inside that scope.
static_assert(RPC_X_NULL_REF_POINTER == 1780 && RPC_X_BAD_STUB_DATA == 1783);
static_assert(STUB_CALL_SERVER == 1 && STUB_MARSHAL == 2 && PROXY_SENDRECEIVE == 3);
static_assert(NDR_LOCAL_DATA_REPRESENTATION == 0x10 && DLL_PROCESS_ATTACH == 1);

// The size of a record, and the offset and width of each field that either side uses.
#define RECORD(name, size, ...)                \
    static_assert([] {                         \
        using Record = name;                   \
        static_assert(sizeof(Record) == size); \
        __VA_ARGS__                            \
        return true;                           \
    }())
// Brings its own semicolon, so the fields of a record follow one another without commas. It
// depends on the alias Record and therefore works just inside RECORD.
#define FIELD(name, offset, width) static_assert(offsetof(Record, name) == offset && sizeof(Record::name) == width);
// Used for pointers as well as 32-bit numbers, so these checks hold just when compiling for a
// 32-bit target.
#define WORD(name, offset) FIELD(name, offset, 4)

RECORD(GUID, 16, WORD(Data1, 0) FIELD(Data2, 4, 2) FIELD(Data3, 6, 2) FIELD(Data4, 8, 8));
RECORD(VARIANT, 16, FIELD(vt, 0, 2) FIELD(value, 8, 8));
RECORD(IUnknown, 4, WORD(lpVtbl, 0));

// Fields that are not listed are covered by the total size alone: those named here end at byte 20
// of 44.
RECORD(RPC_MESSAGE, 44, WORD(DataRepresentation, 4) WORD(Buffer, 8) WORD(BufferLength, 12) WORD(ProcNum, 16));
RECORD(MIDL_STUB_MESSAGE, 220,
       WORD(RpcMsg, 0) WORD(Buffer, 4) WORD(BufferStart, 8) WORD(BufferEnd, 12) WORD(BufferLength, 20)
       WORD(pfnAllocate, 72) WORD(pfnFree, 76) WORD(StubDesc, 96) WORD(dwStubPhase, 156));

RECORD(USER_MARSHAL_ROUTINE_QUADRUPLE, 16,
       WORD(pfnBufferSize, 0) WORD(pfnMarshall, 4) WORD(pfnUnmarshall, 8) WORD(pfnFree, 12));
RECORD(MIDL_STUB_DESC, 80,
       WORD(pfnAllocate, 4) WORD(pfnFree, 8) WORD(pFormatTypes, 32) WORD(fCheckBounds, 36) WORD(Version, 40)
       WORD(MIDLVersion, 48) WORD(aUserMarshalQuadruple, 56) WORD(mFlags, 64));
RECORD(MIDL_SERVER_INFO, 32, WORD(pStubDesc, 0) WORD(ProcString, 8) WORD(FmtStringOffset, 12));

RECORD(CStdStubBuffer, 24, WORD(lpVtbl, 0) WORD(RefCount, 4) WORD(pvServerObject, 8));
RECORD(IRpcStubBufferVtbl, 40,
       WORD(QueryInterface, 0) WORD(AddRef, 4) WORD(Release, 8) WORD(Connect, 12) WORD(Disconnect, 16) WORD(Invoke, 20)
       WORD(IsIIDSupported, 24) WORD(CountRefs, 28) WORD(DebugServerQueryInterface, 32) WORD(DebugServerRelease, 36));
// The table of functions is embedded, not pointed to: its 40 bytes from offset 16 end the record
// at 56, so it has to keep the size checked for IRpcStubBufferVtbl above.
RECORD(CInterfaceStubVtbl, 56,
       WORD(piid, 0) WORD(pServerInfo, 4) WORD(DispatchTableCount, 8) WORD(pDispatchTable, 12) FIELD(Vtbl, 16, 40));
RECORD(CInterfaceProxyVtbl, 4, WORD(piid, 0));
RECORD(ProxyFileInfo, 40,
       WORD(pProxyVtblList, 0) WORD(pStubVtblList, 4) WORD(pNamesArray, 8) WORD(pDelegatedIIDs, 12)
       WORD(pIIDLookupRtn, 16) FIELD(TableSize, 20, 2) FIELD(TableVersion, 22, 2) WORD(pAsyncIIDLookup, 24));
RECORD(CStdPSFactoryBuffer, 16, WORD(lpVtbl, 0) WORD(RefCount, 4) WORD(pProxyFileList, 8));
