// Calls that go wrong, and the bytes of messages: what calls with random values cannot show.
#include "standin/registry.h"
#include "tests/bench.h"

#include <algorithm>

namespace {

constexpr HRESULT NullPointer = 0x800706F4;

struct Place {
    const char* interface;
    int slot;
};

struct SingleCall : Bench {
    const int slot;
    Arguments arguments;

    explicit SingleCall(Place place)
        : Bench(InterfaceNamed(place.interface)), slot(place.slot), arguments(OperationAt(interface, slot)) {}

    HRESULT Call() { return Bench::Call(slot, arguments); }

    void ExpectClearedOuts() {
        const VARIANT nothing = {};
        for (size_t i = 0; i < arguments.places.size(); i++) {
            const Parameter& parameter = arguments.operation.parameters[i];
            if (!parameter.isOut) continue;
            EXPECT_EQ(memcmp(&arguments.places[i], &nothing, ValueWidth(ValueType(parameter))), 0) << i;
        }
    }
};

class SingleCalls : public LibraryTest {};

TEST_F(SingleCalls, SendNothingWithoutAPlaceForEveryValue) {
    const struct {
        Place place;
        size_t parameter;
    } cases[] = {
        {{"VRNInterface599", 13}, 13},  // the first of two returned objects
        {{"VRNInterface599", 13}, 14},  // the second
        {{"VRNInterface290", 26}, 2},
        {{"VRNInterface380", 7}, 0},
        {{"VRNInterface175", 33}, 0},
    };
    for (auto [place, parameter] : cases) {
        SCOPED_TRACE(place.interface);
        SingleCall call(place);
        std::ranges::replace(call.arguments.words, reinterpret_cast<Word>(&call.arguments.places[parameter]), 0);
        call.onRequest = [](RPC_MESSAGE*) {
            ADD_FAILURE() << "sent";
            return S_OK;
        };
        EXPECT_EQ(call.Call(), NullPointer);
        call.ExpectClearedOuts();
    }
}

void CheckCut(Place place, bool isReply, bool isForeign, uint32_t length) {
    SingleCall call(place);
    call.isForeign = isForeign;
    bool isCut = false;
    (isReply ? call.onReply : call.onRequest) = [&](RPC_MESSAGE* message) {
        isCut = length < message->BufferLength;
        if (isCut) message->BufferLength = length;
        return S_OK;
    };
    HRESULT result = call.Call();
    EXPECT_EQ(result, isCut ? BadMessage : S_OK);
    EXPECT_EQ(call.server->calls, isCut && !isReply ? 0 : 1);
    if (isCut) call.ExpectClearedOuts();
}

TEST_F(SingleCalls, FailAndLeaveNothingWhenAMessageIsCut) {
    const Place places[] = {  // every way to read a value, and the longest lists of them
        {"VRNInterface119", 32}, {"VRNInterface599", 13}, {"VRNInterface61", 105}, {"VRNInterface130", 51},
        {"VRNInterface380", 7},  {"VRNInterface175", 33}, {"VRNInterface77", 7},   {"VRNInterface77", 11},
        {"VRNInterface130", 50}, {"VRNInterface237", 12}, {"VRNInterface130", 46}, {"VRNInterface290", 26},
        {"VRNInterface413", 4},  {"VRNInterface599", 11},
    };
    for (Place place : places) {
        for (uint32_t length = 0; length < 256; length++) {
            SCOPED_TRACE(testing::Message() << place.interface << " " << place.slot << " after " << length << " bytes");
            for (bool isForeign : {false, true}) {
                CheckCut(place, false, isForeign, length);
                CheckCut(place, true, isForeign, length);
            }
        }
    }
}

void FillNumbers(const Operation& operation, bool isOut, Word* arguments) {
    for (size_t i = 0; i < operation.parameters.size(); i++) {
        uint16_t type = ValueType(operation.parameters[i]);
        bool isNumber = type != VT_BSTR && type != VT_UNKNOWN;
        if (isNumber && operation.parameters[i].isOut == isOut)
            memset(ValueOf(operation, i, arguments), 0xFF, ValueWidth(type));
    }
}

// The bench's buffers hold something else before.
TEST_F(SingleCalls, SendZeroesBetweenTheValues) {
    using Bytes = std::vector<uint8_t>;
    const struct {
        Place place;
        Bytes request, reply;  // how they begin
    } cases[] = {
        {{"VRNInterface61", 105}, {0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0xFF}, {}},
        {{"VRNInterface392", 8}, {0xFF, 0xFF, 0, 0}, {}},
        {{"VRNInterface130", 50}, {}, {0xFF, 0, 0, 0, 0, 0, 0, 0}},
        {{"VRNInterface237", 12}, {}, {0xFF, 0xFF, 0, 0, 0, 0, 0, 0}},
    };
    for (auto& [place, request, reply] : cases) {
        SCOPED_TRACE(place.interface);
        SingleCall call(place);
        auto expectBeginning = [](const Bytes& bytes) {
            return [bytes](RPC_MESSAGE* message) {
                EXPECT_EQ(Bytes(message->Buffer, message->Buffer + bytes.size()), bytes);
                return S_OK;
            };
        };
        call.onRequest = expectBeginning(request);
        call.onReply = expectBeginning(reply);
        call.server->serve = [&](int, Word* received) {
            FillNumbers(call.arguments.operation, true, received);
            return S_OK;
        };
        FillNumbers(call.arguments.operation, false, call.arguments.words);
        EXPECT_EQ(call.Call(), S_OK);
    }
}

// Turning values there and back would hide that nothing turns them.
TEST_F(SingleCalls, ReallySendTheOtherByteOrder) {
    SingleCall call({"VRNInterface498", 7});
    call.isForeign = true;
    call.arguments.Set(0, MakeString("abc", 3));
    call.onRequest = [](RPC_MESSAGE* message) {
        const uint8_t expected[] = {0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 2, 'b', 'a', 0, 'c'};
        EXPECT_EQ(message->BufferLength, 4 + sizeof expected);
        EXPECT_EQ(memcmp(message->Buffer + 4, expected, sizeof expected), 0);
        return S_OK;
    };
    EXPECT_EQ(call.Call(), S_OK);
}

// The stand-in converts only the byte order, and refuses the rest: a call that succeeds has not asked it.
TEST_F(SingleCalls, ConvertEveryOtherRepresentation) {
    const struct {
        Place place;
        bool isReply;
        HRESULT result;
    } cases[] = {
        {{"VRNInterface130", 47}, false, BadMessage},
        {{"VRNInterface130", 47}, true, BadMessage},  // the result alone
        {{"VRNInterface130", 46}, true, BadMessage},
        {{"VRNInterface130", 46}, false, S_OK},  // nothing to convert
    };
    for (auto [place, isReply, result] : cases) {
        for (uint32_t representation : {0x0011, 0x0110, 0x0210, 0x8010}) {  // other characters, floating-point forms
            SingleCall call(place);
            (isReply ? call.onReply : call.onRequest) = [=](RPC_MESSAGE* message) {
                message->DataRepresentation = representation;
                return S_OK;
            };
            EXPECT_EQ(call.Call(), result) << place.slot << (isReply ? " reply " : " request ") << representation;
        }
    }
}

TEST_F(SingleCalls, RefuseVariantsThatCannotTravel) {
    constexpr uint16_t VT_VECTOR = 0x1000;
    for (uint16_t vt : {uint16_t{VT_VARIANT}, uint16_t{VT_BYREF}, uint16_t{VT_ARRAY}, uint16_t(VT_VECTOR | VT_I4)}) {
        SingleCall call({"VRNInterface77", 7});
        call.arguments.Set(0, MakeVariant(vt));
        EXPECT_EQ(call.Call(), DISP_E_BADVARTYPE) << vt;
        call.arguments.words[1] = VT_EMPTY;
    }
}

// Behind one another, variants would lead the reader to the end of its stack.
TEST_F(SingleCalls, RefuseVariantsNestedWithoutEnd) {
    VARIANT outermost = MakeVariant(VT_I4);
    for (int i = 0; i < 1000; i++) {
        auto inner = static_cast<VARIANT*>(NdrOleAllocate(sizeof(VARIANT)));
        *inner = outermost;
        outermost = MakeVariant(VT_BYREF | VT_VARIANT, inner);
    }
    SingleCall call({"VRNInterface77", 7});
    call.arguments.Set(0, outermost);
    EXPECT_EQ(call.Call(), BadMessage);
    EXPECT_EQ(call.server->calls, 0);
    call.onRequest = [&](RPC_MESSAGE* message) {
        EXPECT_EQ(call.MakeForeign(*message, false), nullptr);
        return RPC_E_DISCONNECTED;
    };
    EXPECT_EQ(call.Call(), RPC_E_DISCONNECTED);
}

TEST_F(SingleCalls, WorkAgainAfterAFault) {
    constexpr uint32_t exception = 0xC0000094;
    constexpr Place longest = {"VRNInterface599", 13};
    const struct {
        const char* name;
        Place place;
        void (*disturb)(SingleCall&);
        uint32_t exception;  // that reaches the caller
        HRESULT result;
    } faults[] = {
        {"exception in the object", longest, [](SingleCall& call) {
            call.server->serve = [serve = call.server->serve](int slot, Word* arguments) -> HRESULT {
                serve(slot, arguments);
                Raise(exception);
            };
        }, 0, RPC_E_SERVERFAULT},
        {"exception in the channel", longest, [](SingleCall& call) {
            call.onReply = [](RPC_MESSAGE*) -> HRESULT { Raise(exception); };
        }, exception, S_OK},
        {"failure of the channel", longest, [](SingleCall& call) {
            call.onReply = [](RPC_MESSAGE*) { return RPC_E_DISCONNECTED; };
        }, 0, RPC_E_DISCONNECTED},
        {"proxy without a channel", longest, [](SingleCall& call) {
            call.proxyBuffer->Disconnect();
        }, 0, CO_E_OBJNOTCONNECTED},
        {"no room for the request", longest, [](SingleCall& call) { call.buffersLeft = 0; }, 0, E_OUTOFMEMORY},
        {"no room for the reply", longest, [](SingleCall& call) { call.buffersLeft = 1; }, 0, E_OUTOFMEMORY},
        {"returned value that cannot be sized", {"VRNInterface77", 7}, [](SingleCall& call) {
            call.server->serve = [&](int, Word* arguments) {
                *static_cast<VARIANT*>(ValueOf(call.arguments.operation, 1, arguments)) = MakeVariant(VT_ARRAY);
                return S_OK;
            };
        }, 0, DISP_E_BADVARTYPE},
        {"object of an interface that nobody serves", {"VRNInterface142", 17}, [](SingleCall& call) {
            WriteRegistry({{RegistryKey("interface", PointedIid(call.arguments.operation.parameters[0])), ""}});
            call.server->serve = [](int, Word* arguments) {
                *reinterpret_cast<AnyObject**>(arguments[1]) = new AnyObject(IID_IDispatch);
                return S_OK;
            };
        }, 0, REGDB_E_IIDNOTREG},
    };
    for (const auto& fault : faults) {
        SCOPED_TRACE(fault.name);
        SingleCall call(fault.place);
        auto serve = call.server->serve;
        fault.disturb(call);
        HRESULT result = S_OK;
        EXPECT_EQ(Guarded([&] { result = call.Call(); }), fault.exception);
        EXPECT_EQ(result, fault.result);
        if (!fault.exception) call.ExpectClearedOuts();
        call.server->serve = serve;
        call.onReply = nullptr;
        call.proxyBuffer->Connect(&call);
        EXPECT_EQ(call.Call(), S_OK);
    }
}

}  // namespace
