// The stub descriptor and the user-marshal table.
#include "frame/descriptor.h"

const USER_MARSHAL_ROUTINE_QUADRUPLE userMarshalTable[] = {
    {BSTR_UserSize, BSTR_UserMarshal, BSTR_UserUnmarshal, BSTR_UserFree},
    {VARIANT_UserSize, VARIANT_UserMarshal, VARIANT_UserUnmarshal, VARIANT_UserFree},
    {LPSAFEARRAY_UserSize, LPSAFEARRAY_UserMarshal, LPSAFEARRAY_UserUnmarshal, LPSAFEARRAY_UserFree},
};

const MIDL_STUB_DESC stubDescriptor = {
    .pfnAllocate = NdrOleAllocate,
    .pfnFree = NdrOleFree,
    .pFormatTypes = typeFormats.entries,
    .fCheckBounds = 1,
    .Version = 0x20000,       // engine version 2.0
    .MIDLVersion = 0x600015B,  // encoding version 6.0.347
    .aUserMarshalQuadruple = userMarshalTable,
    .mFlags = 1,
};
