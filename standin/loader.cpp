// The loader: maps a DLL's sections, relocates them and joins its imports to this program's functions.
#include "standin/loader.h"
#include "platform/platform.h"
#include "standin/demands.h"
#include "standin/image.h"
#include "standin/imports.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <sys/mman.h>
#include <vector>

namespace {

// LoadModule sets it just around the entry point's call, which runs on the same thread, so a load
// on another thread does not disturb it.
thread_local const void* attaching;  // the module that is being loaded

template <typename Record>
Record* At(uint8_t* start, uint32_t offset) {
    return reinterpret_cast<Record*>(start + offset);
}

ImageHeader& HeaderOf(uint8_t* start) { return *At<ImageHeader>(start, At<DosHeader>(start, 0)->imageHeader); }

std::vector<uint8_t> ReadFile(const char* path) {
    // A file that cannot be opened gives no bytes and is then rejected below like any other file
    // that is no DLL.
    std::ifstream file(path, std::ios::binary);
    std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    // The order of the tests matters: the header's offset is read after the size shows that a
    // DosHeader is there, and HeaderOf is used after the size covers the ImageHeader too.
    bool isImage = bytes.size() > sizeof(DosHeader) && memcmp(&bytes[0], "MZ", 2) == 0 &&
                   bytes.size() > At<DosHeader>(&bytes[0], 0)->imageHeader + sizeof(ImageHeader);
    if (!isImage || HeaderOf(&bytes[0]).machine != MachineI386 || !(HeaderOf(&bytes[0]).characteristics & IsDll))
        throw std::runtime_error(std::string(path) + " is no 32-bit Windows DLL");
    if (HeaderOf(&bytes[0]).dllCharacteristics & HasNoHandlers)
        throw std::runtime_error(std::string(path) + " declares that it has no exception handlers: none would run");
    return bytes;
}

uint8_t* MapSections(uint8_t* file) {
    const ImageHeader& header = HeaderOf(file);
    // The pages start zeroed, which gives uninitialized data its value. They are writable at first
    // because relocation and imports also change sections that end up read-only.
    void* place = mmap(nullptr, header.imageSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (place == MAP_FAILED) throw std::runtime_error("there is no room for the DLL");
    auto image = static_cast<uint8_t*>(place);
    memcpy(image, file, header.headerSize);
    auto sections = reinterpret_cast<const SectionHeader*>(&header + 1);
    for (int i = 0; i < header.sectionCount; i++) {
        const SectionHeader& section = sections[i];
        // The smaller size counts: of 0x1400 bytes in the file for a section of 0x1234, the file's
        // padding is left out; of 0x200 bytes for a section of 0x3000, the rest stays zero.
        memcpy(image + section.address, file + section.fileOffset, std::min(section.size, section.fileSize));
    }
    return image;
}

void Relocate(uint8_t* image) {
    auto [address, size] = HeaderOf(image).relocations;
    // Unsigned wrapping makes this work in both directions: for a preferred base of 0x10000000 and
    // an image at 0x08000000 it is 0xF8000000, and 0x10001234 plus that wraps to 0x08001234.
    uint32_t distance = reinterpret_cast<uintptr_t>(image) - HeaderOf(image).preferredBase;
    struct Block {
        uint32_t page, size;
        uint16_t entries[];
    };
    for (uint32_t end = address + size; address < end; address += At<Block>(image, address)->size) {
        const Block& block = *At<Block>(image, address);
        // A block's size includes its 8-byte head, so a size of 12 means two entries.
        for (uint32_t i = 0; i < (block.size - sizeof(Block)) / 2; i++) {
            constexpr int wholeAddress = 3;  // all others are padding
            // The top 4 bits are the kind and the low 12 the offset in the page: 0x3010 in the
            // block for page 0x1000 corrects the word at 0x1010.
            if (block.entries[i] >> 12 == wholeAddress)
                *At<uint32_t>(image, block.page + (block.entries[i] & 0xFFF)) += distance;
        }
    }
}

void JoinImports(uint8_t* image) {
    for (auto imports = At<ImportDescriptor>(image, HeaderOf(image).imports.address); imports->addresses; imports++) {
        // Each slot says what is wanted until it is overwritten with the function's address, so
        // this can run just once per image. The list at imports->names is not changed and can
        // still be read for names later.
        for (auto import = At<uint32_t>(image, imports->addresses); *import; import++) {
            std::string name = ImportName(image, *imports, *import);
            auto found = PlatformOperations().find(name);
            if (found == PlatformOperations().end())
                throw std::runtime_error("the DLL imports " + name + ", which the platform does not have");
            *import = reinterpret_cast<uintptr_t>(found->second);
        }
    }
}

// Has to follow the last write to the image and precede the first call into it, since no page is
// executable until now.
void Protect(uint8_t* image) {
    const ImageHeader& header = HeaderOf(image);
    mprotect(image, header.headerSize, PROT_READ);
    auto sections = reinterpret_cast<const SectionHeader*>(&header + 1);
    for (int i = 0; i < header.sectionCount; i++) {
        const SectionHeader& section = sections[i];
        mprotect(image + section.address, section.size,
                 PROT_READ | (section.characteristics & SectionWritable ? PROT_WRITE : 0) |
                     (section.characteristics & SectionExecutable ? PROT_EXEC : 0));
    }
}

}  // namespace

uint8_t* LoadModule(const char* path) {
    std::vector<uint8_t> file = ReadFile(path);
    uint8_t* image = MapSections(&file[0]);
    Relocate(image);
    JoinImports(image);
    Protect(image);
    attaching = image;
    bool isAttached = CallEntryPoint(image, DLL_PROCESS_ATTACH);
    attaching = nullptr;
    if (!isAttached) throw std::runtime_error(std::string(path) + " refuses to be loaded: its entry point returns 0");
    return image;
}

bool CallEntryPoint(uint8_t* module, uint32_t reason) {
    return CallLibrary(module + HeaderOf(module).entryPoint, module, reason, 0);
}

// An import of 0x8000011B has the ordinal bit set and gives "@283" after the library's name.
// Otherwise it is the address of a 16-bit hint, which the 2 skips, with the name behind it.
std::string ImportName(uint8_t* module, const ImportDescriptor& imports, uint32_t import) {
    std::string name = import & ImportByOrdinal ? "@" + std::to_string(import & 0xFFFF) : At<char>(module, import + 2);
    return At<char>(module, imports.library) + (" " + name);
}

void* FindExport(uint8_t* module, const char* name) {
    const ExportDirectory& exports = *At<ExportDirectory>(module, HeaderOf(module).exports.address);
    for (uint32_t i = 0; i < exports.nameCount; i++) {
        if (strcmp(At<char>(module, At<uint32_t>(module, exports.names)[i]), name) != 0) continue;
        // The lists of names and ordinals run in parallel. The ordinal found is already less the
        // base, so it indexes the functions directly: a 5 beside the name leads to functions[5].
        uint16_t ordinal = At<uint16_t>(module, exports.nameOrdinals)[i];
        return module + At<uint32_t>(module, exports.functions)[ordinal];
    }
    throw std::runtime_error(std::string("the DLL does not export ") + name);
}

int32_t __stdcall DisableThreadLibraryCalls(void* module) {
    Demand(module == attaching, "DisableThreadLibraryCalls takes the module's own handle, when it is attached");
    return 1;
}
