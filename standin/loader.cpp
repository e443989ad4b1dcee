// The loader: maps a DLL's sections, relocates them and joins its imports to this program's functions.
#include "standin/loader.h"
#include "platform/platform.h"
#include "standin/image.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <sys/mman.h>
#include <vector>

namespace {

constexpr uint32_t PageSize = 4096;

void Require(bool holds, const char* fault) {
    if (!holds) throw std::runtime_error(fault);
}

std::vector<char> ReadFile(const char* path) {
    std::ifstream file(path, std::ios::binary);
    std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    Require(!bytes.empty(), "it cannot be read or is empty");
    return bytes;
}

// Records in the image, by their distance from its start: only what lies inside it is touched.
template <typename Record>
Record* At(Module module, uint32_t address, uint32_t count = 1) {
    Require(address <= module.size && count <= (module.size - address) / sizeof(Record), "a table leaves the image");
    return reinterpret_cast<Record*>(module.base + address);
}

const char* TextAt(Module module, uint32_t address) {
    const char* text = At<char>(module, address);
    Require(memchr(text, 0, module.size - address), "a name leaves the image");
    return text;
}

ImageHeader* HeaderOf(Module module) {
    return At<ImageHeader>(module, At<DosHeader>(module, 0)->imageHeader);
}

SectionHeader* SectionsOf(Module module) {
    uint32_t headers = At<DosHeader>(module, 0)->imageHeader + sizeof(ImageHeader);
    return At<SectionHeader>(module, headers, HeaderOf(module)->sectionCount);
}

void CheckHeaders(Module file) {
    Require(memcmp(At<DosHeader>(file, 0)->signature, "MZ", 2) == 0, "it is no Windows executable");
    const ImageHeader* header = HeaderOf(file);
    Require(memcmp(header->signature, "PE\0\0", 4) == 0, "it is no Windows executable");
    Require(header->machine == MachineI386 && header->magic == Magic32Bit && (header->characteristics & IsDll),
            "it is no 32-bit DLL");
    bool isUsual = header->optionalSize == sizeof(ImageHeader) - offsetof(ImageHeader, magic) &&
                   header->directoryCount == 16 && header->sectionAlignment == PageSize &&
                   !(header->characteristics & RelocationsStripped);
    Require(isUsual, "its layout is not one that this loader serves");
}

void CopySections(Module image, Module file) {
    uint32_t headerSize = HeaderOf(file)->headerSize;
    memcpy(At<uint8_t>(image, 0, headerSize), At<uint8_t>(file, 0, headerSize), headerSize);
    const SectionHeader* sections = SectionsOf(image);
    for (int i = 0; i < HeaderOf(image)->sectionCount; i++) {
        const SectionHeader& section = sections[i];
        Require(section.address >= headerSize && section.address % PageSize == 0, "a section lies where none may");
        uint32_t copied = std::min(section.size, section.fileSize);
        const uint8_t* contents = At<uint8_t>(file, section.fileOffset, copied);
        memcpy(At<uint8_t>(image, section.address, section.size), contents, copied);
    }
}

void Relocate(Module image) {
    auto [address, size] = HeaderOf(image)->relocations;
    uint32_t distance = reinterpret_cast<uintptr_t>(image.base) - HeaderOf(image)->preferredBase;
    struct Block {
        uint32_t page, size;
    };
    for (uint32_t end = address + size; address < end;) {
        Block block = *At<Block>(image, address);
        Require(block.size >= sizeof(Block), "its relocations are damaged");
        uint32_t count = (block.size - sizeof(Block)) / 2;
        const uint16_t* entries = At<uint16_t>(image, address + sizeof(Block), count);
        for (uint32_t i = 0; i < count; i++) {
            int type = entries[i] >> 12;
            Require(type == 0 || type == 3, "it has relocations of an unknown type");
            if (type == 3) *At<uint32_t>(image, block.page + (entries[i] & 0xFFF)) += distance;
        }
        address += block.size;
    }
}

// The automation library is reached by ordinal only.
const char* NameOfOrdinal(const std::string& library, uint32_t ordinal) {
    static const char* const names[] = {
        "BSTR_UserSize",        "BSTR_UserMarshal",        "BSTR_UserUnmarshal",        "BSTR_UserFree",
        "VARIANT_UserSize",     "VARIANT_UserMarshal",     "VARIANT_UserUnmarshal",     "VARIANT_UserFree",
        "LPSAFEARRAY_UserSize", "LPSAFEARRAY_UserMarshal", "LPSAFEARRAY_UserUnmarshal", "LPSAFEARRAY_UserFree",
    };
    uint32_t index = ordinal - 283;
    if (library == "OLEAUT32.dll" && index < std::size(names)) return names[index];
    throw std::runtime_error("it imports ordinal " + std::to_string(ordinal) + " of " + library + ", which is unknown");
}

void JoinImports(Module image) {
    for (uint32_t address = HeaderOf(image)->imports.address;; address += sizeof(ImportDescriptor)) {
        const ImportDescriptor& imports = *At<ImportDescriptor>(image, address);
        if (imports.addresses == 0) return;
        const char* library = TextAt(image, imports.library);
        for (uint32_t place = imports.addresses;; place += 4) {
            uint32_t& import = *At<uint32_t>(image, place);
            if (import == 0) break;
            const char* name = import & ImportByOrdinal ? NameOfOrdinal(library, import & 0xFFFF)
                                                        : TextAt(image, import + 2);
            void* function = dlsym(RTLD_DEFAULT, name);
            if (!function) {
                throw std::runtime_error(std::string("it imports ") + name + " of " + library +
                                         ", which this program does not have");
            }
            import = reinterpret_cast<uintptr_t>(function);
        }
    }
}

void Protect(Module image) {
    mprotect(image.base, PageSize, PROT_READ);
    const SectionHeader* sections = SectionsOf(image);
    for (int i = 0; i < HeaderOf(image)->sectionCount; i++) {
        const SectionHeader& section = sections[i];
        int protection = PROT_READ | (section.characteristics & SectionWritable ? PROT_WRITE : 0) |
                         (section.characteristics & SectionExecutable ? PROT_EXEC : 0);
        Require(mprotect(image.base + section.address, section.size, protection) == 0, "a section cannot be protected");
    }
}

void CallEntryPoint(Module module, uint32_t reason) {
    using EntryPoint = int32_t(__stdcall*)(void* module, uint32_t reason, void* reserved);
    reinterpret_cast<EntryPoint>(module.base + HeaderOf(module)->entryPoint)(module.base, reason, nullptr);
}

}  // namespace

Module LoadModule(const char* path) {
    Module image = {};
    try {
        std::vector<char> bytes = ReadFile(path);
        Module file = {reinterpret_cast<uint8_t*>(bytes.data()), static_cast<uint32_t>(bytes.size())};
        CheckHeaders(file);

        uint32_t size = HeaderOf(file)->imageSize;
        void* place = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        Require(place != MAP_FAILED, "there is no room for it");
        image = {static_cast<uint8_t*>(place), size};
        CopySections(image, file);
        Relocate(image);
        JoinImports(image);
        Protect(image);
    } catch (const std::runtime_error& fault) {
        if (image.base) munmap(image.base, image.size);
        throw std::runtime_error(std::string("cannot load ") + path + ": " + fault.what());
    }
    CallEntryPoint(image, DLL_PROCESS_ATTACH);
    return image;
}

void UnloadModule(Module module) {
    CallEntryPoint(module, 0);
    munmap(module.base, module.size);
}

void* FindExport(Module module, const char* name) {
    const ExportDirectory& exports = *At<ExportDirectory>(module, HeaderOf(module)->exports.address);
    const uint32_t* names = At<uint32_t>(module, exports.names, exports.nameCount);
    const uint16_t* ordinals = At<uint16_t>(module, exports.nameOrdinals, exports.nameCount);
    for (uint32_t i = 0; i < exports.nameCount; i++) {
        if (strcmp(TextAt(module, names[i]), name) != 0) continue;
        return module.base + *At<uint32_t>(module, exports.functions + 4 * ordinals[i]);
    }
    return nullptr;
}

int32_t __stdcall DisableThreadLibraryCalls(void*) {
    return 1;
}
