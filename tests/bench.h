// Calls any operation of any interface through its proxy, a channel that a test can disturb, and its stub.
#pragma once
#include "standin/automation.h"
#include "tests/tables.h"

#include <array>
#include <gtest/gtest.h>

using Word = uint32_t;  // a 32-bit place of an argument list, whose word 0 is the object

constexpr HRESULT BadMessage = 0x800706F7;  // what a client gets for RPC_X_BAD_STUB_DATA

// ---- Values. All of them are chosen by one generator, with the same seed for every test.

uint32_t Random(uint32_t limit);  // below the limit

uint16_t ValueType(const Parameter&);  // the VARTYPE of the value itself, also where a pointer to it is passed

// The address of a parameter's value, for the caller and for the called object alike.
void* ValueOf(const Operation&, size_t parameter, Word* arguments);

void MakeRandomValue(const Parameter&, void* value);
VARIANT RandomVariant(uint16_t vt);

// The arguments of a call: random in-values, and the places that the pointers lead to. Frees the values of both sides.
struct Arguments {
    static constexpr int MostWords = 32;

    const Operation& operation;
    Word words[MostWords];
    std::vector<std::array<uint8_t, sizeof(VARIANT) + sizeof(Word)>> places;  // a value each, and litter behind it

    explicit Arguments(const Operation&);
    ~Arguments();
    Arguments(const Arguments&) = delete;

    // Takes over the value.
    template <typename Value>
    void Set(size_t parameter, Value value) {
        void* place = ValueOf(operation, parameter, words);
        FreeValue(ValueType(operation.parameters[parameter]), place);
        memcpy(place, &value, sizeof value);
    }
};

// ---- Objects

// Has the interface that it was made for, and IUnknown. Deletes itself with its last reference.
struct AnyObject {
    const void* const* operations;
    const IID iid;
    int32_t references = 1;
    int32_t calls = 0;
    const Interface* interface = nullptr;  // given to objects that are called
    std::function<HRESULT(int slot, Word* arguments)> serve;

    explicit AnyObject(const IID&);
    ~AnyObject();

    static int32_t alive;
};

// ---- Calls

// An object, its stub and its proxy, joined by this channel. Unless a test gives it something else to do, the object
// returns random out-values and S_OK.
class Bench : public BufferChannel {
public:
    // Sees a message on its way and may change it, raise an exception, or return a failure for the channel to return.
    using Watcher = std::function<HRESULT(RPC_MESSAGE*)>;

    explicit Bench(const Interface&);
    ~Bench();

    // Calls an operation of the proxy.
    HRESULT Call(int slot, Arguments&);

    // Turns a message into the other byte order, as a peer would write it. Returns its end, or null when it is refused.
    uint8_t* MakeForeign(const RPC_MESSAGE&, bool isReply);

    const Interface& interface;
    AnyObject* server;
    IRpcStubBuffer* stub;
    IRpcProxyBuffer* proxyBuffer;
    bool isForeign = false;             // whether the peers have different byte orders
    uint32_t buffersLeft = UINT32_MAX;  // before the channel refuses one
    Watcher onRequest, onReply;

    HRESULT __stdcall GetBuffer(RPC_MESSAGE*, const IID&) override;
    HRESULT __stdcall SendReceive(RPC_MESSAGE*, uint32_t*) override;

private:
    HRESULT Pass(RPC_MESSAGE*, bool isReply, const Watcher&);

    void* proxy;
    uint32_t room = 0;  // in the newest buffer
};

// Registers the library for a test, and expects that the test leaves nothing behind.
class LibraryTest : public testing::Test {
protected:
    void SetUp() override;
    void TearDown() override;

    int32_t outstanding;  // before the test
};
