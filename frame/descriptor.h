// The constants that the routines hand to the NDR engine.
#pragma once
#include "platform/platform.h"

// Offsets count from the first entry.
struct FormatString {
    uint8_t leading[2];
    uint8_t entries[];
};

extern const FormatString procedureFormats;
extern const FormatString typeFormats;
extern const MIDL_STUB_DESC stubDescriptor;
