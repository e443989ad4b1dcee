// What installed programs rely on. Every other test follows the definitions, and would follow a change to them too.
#include "tests/tables.h"

#include <gtest/gtest.h>

namespace {

constexpr size_t ShippedInterfaces = 602, ShippedTypeFormats = 23330;
constexpr uint64_t ShippedDigest = 806066183788458633;
constexpr char shippedFactory[] = "VRNInterface0";

std::string Text(const Interface& interface) {
    std::string text = interface.name + " " + (interface.base ? interface.base->name : "");
    text.append(reinterpret_cast<const char*>(&interface.iid), sizeof(IID));
    text += interface.isDispatch ? "IDispatch" : "IUnknown";
    for (const Operation& operation : interface.operations) {
        text += "\n" + std::to_string(operation.number);
        for (const auto& [isOut, type, entry] : operation.parameters)
            text += (isOut ? " out " : " in ") + type + std::to_string(entry);
    }
    return text + "\n";
}

uint64_t Digest(const std::string& text) {  // FNV-1a
    uint64_t digest = 0xCBF29CE484222325;
    for (uint8_t byte : text) digest = (digest ^ byte) * 0x100000001B3;
    return digest;
}

TEST(Shipped, InterfacesStayAsTheyAre) {
    std::string text(reinterpret_cast<const char*>(TypeFormats()), ShippedTypeFormats);
    for (size_t i = 0; i < std::min(ShippedInterfaces, Interfaces().size()); i++) text += Text(Interfaces()[i]);
    EXPECT_EQ(Digest(text), ShippedDigest)
        << "Installed programs rely on the first " << ShippedInterfaces << " interfaces and their type formats: "
        << "leave them as they are, and add new interfaces behind them.";
}

TEST(Shipped, FactoryKeepsItsClassIdentifier) {
    EXPECT_STREQ(File().pNamesArray[0], shippedFactory)
        << "The IID that sorts first is the class identifier under which the library is registered: "
        << "give the new interface another IID.";
}

}  // namespace
