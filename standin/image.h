// The records of a 32-bit Windows executable file, as far as loading and checking a DLL needs them.
#pragma once
#include <cstddef>
#include <cstdint>

struct DosHeader {
    char signature[2];
    uint8_t reserved[58];
    uint32_t imageHeader;
};
static_assert(sizeof(DosHeader) == 64);

struct DataDirectory {
    uint32_t address, size;
};

struct ImageHeader {
    char signature[4];
    uint16_t machine;
    uint16_t sectionCount;
    uint32_t reserved8[3];
    uint16_t reserved20;
    uint16_t characteristics;
    uint16_t reserved24[8];
    uint32_t entryPoint;
    uint32_t reserved44[2];
    uint32_t preferredBase;
    uint32_t reserved56[6];
    uint32_t imageSize;
    uint32_t headerSize;
    uint32_t reserved88;
    uint16_t subsystem;
    uint16_t dllCharacteristics;
    uint32_t reserved96[6];
    DataDirectory exports, imports, resources, exceptions, certificates, relocations, otherDirectories[10];
};
static_assert(sizeof(ImageHeader) == 248 && offsetof(ImageHeader, dllCharacteristics) == 94);

struct SectionHeader {
    char name[8];
    uint32_t size, address;
    uint32_t fileSize, fileOffset;
    uint32_t reserved24[3];
    uint32_t characteristics;
};
static_assert(sizeof(SectionHeader) == 40);

enum : uint32_t {
    MachineI386 = 0x14C,
    IsDll = 0x2000,
    IsMovable = 0x40,  // this and the next two are DLL characteristics
    RunsNoData = 0x100,
    HasNoHandlers = 0x400,
    WindowsSubsystem = 2,
    SectionExecutable = 0x20000000,
    SectionWritable = 0x80000000,
    ImportByOrdinal = 0x80000000,
};

struct ImportDescriptor {  // a zeroed one ends the list
    uint32_t names;        // zero-terminated list of the wanted: ordinals, or addresses of a 16-bit hint and a name
    uint32_t reserved4[2];
    uint32_t library;
    uint32_t addresses;  // the list that the loader fills
};

struct ExportDirectory {
    uint32_t reserved0[3];
    uint32_t module;
    uint32_t ordinalBase;
    uint32_t functionCount, nameCount;
    uint32_t functions;  // addresses by ordinal less the base
    uint32_t names;
    uint32_t nameOrdinals;  // 16-bit, less the base
};
