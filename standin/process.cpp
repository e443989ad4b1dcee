// Numbers this process and starts servers, also where the kernel runs no 32-bit programs.
#include "standin/process.h"
#include "standin/registry.h"

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <sys/prctl.h>
#include <unistd.h>

namespace {

constexpr char registryVariable[] = "STANDIN_REGISTRY";
constexpr char emulator[] = "/usr/bin/qemu-i386";  // the Makefile installs it where it is needed

}  // namespace

uint64_t ThisProcess() {
    static const uint64_t number = uint64_t{std::random_device()()} << 32 | std::random_device()();
    return number;
}

pid_t StartServerProcess() {
    std::string program = std::filesystem::read_symlink("/proc/self/exe");
    std::string variable = registryVariable + ("=" + RegistryPath());
    char* environment[] = {variable.data(), nullptr};
    pid_t server = fork();
    if (server < 0) throw std::runtime_error("cannot start the server process");
    if (server > 0) return server;

    prctl(PR_SET_PDEATHSIG, SIGKILL);
    execle(program.c_str(), program.c_str(), nullptr, environment);
    execle(emulator, emulator, program.c_str(), nullptr, environment);
    _exit(1);
}

bool JoinClient() {
    const char* registry = getenv(registryVariable);
    if (registry) SetRegistry(registry);
    return registry;
}
