// Every operation of every interface, with random values, between peers of the same and of different byte orders.
#include "tests/bench.h"

namespace {

// What the object does with a call: it finds the in-values that were sent, and returns random out-values.
void Serve(const Operation& operation, Word* sent, Word* arguments, std::vector<VARIANT>& returned) {
    for (size_t i = 0; i < operation.parameters.size(); i++) {
        const Parameter& parameter = operation.parameters[i];
        uint16_t type = ValueType(parameter);
        void* value = ValueOf(operation, i, arguments);
        if (parameter.isOut) {
            EXPECT_EQ(memcmp(value, &returned[i], ValueWidth(type)), 0) << "not zero: " << i;
            if (Random(8) == 0) continue;
            MakeRandomValue(parameter, value);
            CopyValue(type, value, &returned[i]);
        } else {
            EXPECT_TRUE(SameValue(type, value, ValueOf(operation, i, sent))) << i;
            if (ValueWidth(type) < sizeof(Word)) {
                EXPECT_EQ(*static_cast<Word*>(value) >> 8 * ValueWidth(type), 0u) << "above value " << i;
            }
        }
    }
}

void CheckCall(Bench& bench, int slot, Arguments& arguments) {
    const Operation& operation = arguments.operation;
    std::vector<VARIANT> returned(operation.parameters.size());  // zero where the object leaves a place alone
    HRESULT result = Random(UINT32_MAX);
    int servedSlot = 0;
    bench.server->serve = [&](int served, Word* received) {
        servedSlot = served;
        Serve(operation, arguments.words, received, returned);
        return result;
    };
    EXPECT_EQ(bench.Call(slot, arguments), result);
    EXPECT_EQ(servedSlot, slot);
    for (size_t i = 0; i < returned.size(); i++) {
        const Parameter& parameter = operation.parameters[i];
        if (!parameter.isOut) continue;
        EXPECT_TRUE(SameValue(ValueType(parameter), &arguments.places[i], &returned[i])) << i;
        FreeValue(ValueType(parameter), &returned[i]);
    }
}

void CheckCall(Bench& bench, int slot) {
    Arguments arguments(OperationAt(bench.interface, slot));
    CheckCall(bench, slot, arguments);
}

// The types that the library's description of a VARIANT lists, except records, with arrays of every type.
std::vector<uint16_t> VariantTypes() {
    constexpr int firstArm = 178, armsEnd = 460, armWidth = 6;  // in the type format string
    constexpr uint16_t VT_RECORD = 36;
    std::vector<uint16_t> types;
    for (int arm = firstArm; arm < armsEnd; arm += armWidth) {
        uint16_t vt = TypeFormats()[arm] | TypeFormats()[arm + 1] << 8;
        if (!(vt & VT_ARRAY) && (vt & ~VT_BYREF) != VT_RECORD) types.push_back(vt);
        for (uint16_t type = VT_I2; vt & VT_ARRAY && type <= VT_UINT; type++) {
            if (CanTravel(vt | type)) types.push_back(vt | type);
        }
    }
    return types;
}

class Sweep : public LibraryTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(ByteOrder, Sweep, testing::Bool(),
                         [](const auto& isForeign) { return isForeign.param ? "Other" : "Same"; });

// Inherited operations are called too: they must reach the slot of the same number.
TEST_P(Sweep, CallsEveryOperationOfEveryInterface) {
    for (const Interface& interface : Interfaces()) {
        Bench bench(interface);
        bench.isForeign = GetParam();
        for (int slot = interface.FirstRoutine(); slot < interface.slots; slot++) {
            SCOPED_TRACE(interface.name + " " + std::to_string(slot));
            CheckCall(bench, slot);
            if (HasFailure()) return;
        }
    }
}

// These alone have parameters of their kinds, and have to show all that such a parameter can be.
TEST_P(Sweep, CallsTheOnlyOperationsOfTheirKindsOftener) {
    const struct {
        const char* interface;
        int slot;
    } operations[] = {
        {"VRNInterface130", 50}, {"VRNInterface130", 51}, {"VRNInterface175", 33},
        {"VRNInterface380", 7},  {"VRNInterface599", 11},
    };
    for (auto [name, slot] : operations) {
        SCOPED_TRACE(name);
        Bench bench(InterfaceNamed(name));
        bench.isForeign = GetParam();
        for (int i = 0; i < 100 && !HasFailure(); i++) CheckCall(bench, slot);
    }
}

TEST_P(Sweep, CarriesVariantsOfEveryType) {
    Bench bench(InterfaceNamed("VRNInterface77"));
    bench.isForeign = GetParam();
    for (uint16_t vt : VariantTypes()) {
        SCOPED_TRACE(vt);
        for (int i = 0; i < 10 && !HasFailure(); i++) {
            Arguments arguments(OperationAt(bench.interface, 7));
            arguments.Set(0, RandomVariant(vt));
            CheckCall(bench, 7, arguments);
        }
    }
}

}  // namespace
