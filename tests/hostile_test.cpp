// Messages that only a faulty or hostile peer sends, for the routines of every signature.
#include "tests/bench.h"

#include <set>
#include <sys/mman.h>

namespace {

// Behind it lies a page that nobody can read, so whoever reads past the end of a message that ends here is caught.
uint8_t* const lastEnd = [] {
    constexpr size_t room = 1 << 20, page = 1 << 12;
    void* memory = mmap(nullptr, room + page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    uint8_t* end = static_cast<uint8_t*>(memory) + room;
    mprotect(end, page, PROT_NONE);
    return end;
}();

// Puts a spoilt copy in the place of a message: cut, or with wrong bits, counts and data representation.
void Spoil(RPC_MESSAGE* message) {
    constexpr uint32_t numbers[] = {0, 1, 0xFF, 0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF};
    uint32_t blocks = (message->BufferLength + 7) / 8;  // whole ones, as messages begin at a multiple of 8
    uint32_t length = (Random(2) ? blocks : Random(blocks + 1)) * 8;
    uint8_t* copy = lastEnd - length;
    memcpy(copy, message->Buffer, std::min(length, message->BufferLength));
    message->Buffer = copy;
    message->BufferLength = length;
    if (Random(4) == 0) message->DataRepresentation ^= 1 << Random(32);
    if (length == 0) return;
    for (int flips = Random(4); flips > 0; flips--) copy[Random(length)] ^= 1 << Random(8);
    if (Random(2)) memcpy(copy + Random(length / 4) * 4, &numbers[Random(std::size(numbers))], 4);
}

struct HostileBench : Bench {
    using Bench::Bench;

    HRESULT __stdcall FreeBuffer(RPC_MESSAGE* message) override {
        bool isSpoilt = message->Buffer + message->BufferLength == lastEnd;
        if (isSpoilt) message->Buffer = nullptr;
        return Bench::FreeBuffer(message);
    }
};

void SendRequest(Bench& bench, RPC_MESSAGE message) {
    const std::set<HRESULT> expected{S_OK, BadMessage, RPC_E_DISCONNECTED, RPC_SERVER_UNAVAILABLE, E_NOINTERFACE};
    HRESULT result = S_OK;
    Spoil(&message);
    EXPECT_EQ(Guarded([&] { result = bench.stub->Invoke(&message, &bench); }), 0u);
    EXPECT_TRUE(expected.contains(result)) << std::hex << result;
    bench.FreeBuffer(&message);
}

void Attack(const Interface& interface, const Operation& operation) {
    HostileBench bench(interface);
    bench.isForeign = Random(2);
    bench.onRequest = [&](RPC_MESSAGE* request) {
        for (int i = 0; i < 4; i++) SendRequest(bench, *request);
        return S_OK;
    };
    uint8_t* reply = nullptr;
    bench.onReply = [&](RPC_MESSAGE* message) {
        reply = message->Buffer;
        Spoil(message);
        return S_OK;
    };
    Arguments arguments(operation);
    EXPECT_EQ(Guarded([&] { bench.Call(operation.number, arguments); }), 0u);
    FreeBuffer(reply);
}

std::string SignatureOf(const Operation& operation) {
    std::string signature;
    for (const Parameter& parameter : operation.parameters) {
        std::string type = parameter.type;
        if (IsInterfacePointer(parameter)) type.erase(0, type.find('*'));
        signature += (parameter.isOut ? "out " : "in ") + type + "; ";
    }
    return signature;
}

class Hostile : public LibraryTest {};

TEST_F(Hostile, MessagesEndInAResultAndLeaveNothing) {
    std::set<std::string> signatures;
    for (const Interface& interface : Interfaces()) {
        for (const Operation& operation : interface.operations) {
            if (!signatures.insert(SignatureOf(operation)).second) continue;
            SCOPED_TRACE(interface.name + " " + std::to_string(operation.number));
            for (int i = 0; i < 10; i++) Attack(interface, operation);
        }
    }
}

}  // namespace
