// The interfaces of the library as `interfaces/` defines them, read anew for the tests to hold the library against.
#pragma once
#include "platform/platform.h"

#include <deque>
#include <string>
#include <vector>

struct Parameter {
    bool isOut;
    std::string type;  // as written: "short", "BSTR*", "VRNInterface130**"
    int entry;         // the offset in the type format string that the definition names, else -1
};

struct Operation {
    int number;
    std::vector<Parameter> parameters;
};

struct Interface {
    std::string name;
    IID iid;
    const Interface* base;              // null when it derives from IDispatch or IUnknown directly
    bool isDispatch;                    // whether IDispatch is its base outside the library
    int slots;                          // all operations, those of IUnknown included
    std::vector<Operation> operations;  // its own, by number

    int FirstRoutine() const { return isDispatch ? 7 : 3; }
};

// Adds the interfaces of a file that the generator accepts.
void ReadDefinitions(const std::string& path, std::deque<Interface>&);

// Those of the library, in declaration order.
const std::deque<Interface>& Interfaces();

const Interface& InterfaceNamed(const std::string& name);

// The interface that declares the operation in a slot from FirstRoutine() on: itself or one that it derives from.
const Interface& DeclaringInterface(const Interface&, int slot);
const Operation& OperationAt(const Interface&, int slot);

int ArgumentWords(const Parameter&);  // 32-bit words in a call's argument list

bool IsInterfacePointer(const Parameter&);
IID PointedIid(const Parameter&);  // of an interface pointer, in or out
