// Turns the interface definitions into the library's tables, format strings and thin routines.
#include "generator/generator.h"

#include <iostream>

int main(int count, char** arguments) {
    using namespace generator;
    if (count < 4) {
        std::cerr << "usage: generate OUTPUT AUTOMATION-TYPES DEFINITIONS...\n"
                     "The definition files are read in the order given, which is the order of declaration.\n";
        return 2;
    }
    const std::string output = arguments[1], automationTypes = arguments[2];
    const Words paths(arguments + 3, arguments + count);
    try {
        Library library;
        ReadDefinitions(library, paths);
        LayOutTypeFormats(library, automationTypes);
        LayOutProcedureFormats(library);
        WriteOutput(library, paths, output);
    } catch (const std::runtime_error& reason) {
        std::cerr << reason.what() << "\n";
        return 1;
    }
}
