// The registry: reads and changes its text file under a lock, as several processes use it at once.
#include "standin/registry.h"

#include <cstdio>
#include <fcntl.h>
#include <sstream>
#include <sys/file.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

std::string registryPath;

std::string ReadAll(int file) {
    std::string text;
    char part[65536];
    for (ssize_t count; (count = read(file, part, sizeof part)) > 0;) text.append(part, count);
    return text;
}

}  // namespace

// A file in memory has no name that another run could meet. Servers inherit it under the same number.
void NewRegistry() {
    static int file = -1;
    if (file >= 0) close(file);
    file = memfd_create("registry", 0);
    registryPath = "/proc/self/fd/" + std::to_string(file);
}

void SetRegistry(const char* path) { registryPath = path; }

const std::string& RegistryPath() { return registryPath; }

std::string RegistryKey(const char* kind, const GUID& id) {
    char text[64];
    snprintf(text, sizeof text, "%s {%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", kind, id.Data1, id.Data2,
             id.Data3, id.Data4[0], id.Data4[1], id.Data4[2], id.Data4[3], id.Data4[4], id.Data4[5], id.Data4[6],
             id.Data4[7]);
    return text;
}

GUID ParseGuid(const std::string& text) {
    GUID id = {};
    uint8_t* last = id.Data4;
    sscanf(text.c_str(), "%8x-%4hx-%4hx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx", &id.Data1, &id.Data2, &id.Data3,
           last, last + 1, last + 2, last + 3, last + 4, last + 5, last + 6, last + 7);
    return id;
}

std::string ReadRegistry(const std::string& key) {
    int file = open(registryPath.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return {};
    flock(file, LOCK_SH);
    std::string text = "\n" + ReadAll(file);
    close(file);

    size_t line = text.find("\n" + key + " = ");
    if (line == std::string::npos) return {};
    size_t value = line + 1 + key.size() + 3;
    return text.substr(value, text.find('\n', value) - value);
}

bool WriteRegistry(const std::map<std::string, std::string>& values) {
    int file = open(registryPath.c_str(), O_RDWR | O_CLOEXEC);
    if (file < 0) return false;
    flock(file, LOCK_EX);

    std::string text;
    std::istringstream lines(ReadAll(file));
    for (std::string line; std::getline(lines, line);) {
        if (!values.contains(line.substr(0, line.find(" = ")))) text += line + "\n";
    }
    for (const auto& [key, value] : values) {
        if (!value.empty()) text += key + " = " + value + "\n";
    }
    bool written = ftruncate(file, 0) == 0 && pwrite(file, text.data(), text.size(), 0) == ssize_t(text.size());
    close(file);
    return written;
}
