// Third step: the procedure format string, with one entry for each distinct description of a parameter list.
#include "generator/generator.h"
#include "platform/formats.h"

namespace generator {
namespace {

Bytes Describe(const Operation& operation) {
    Bytes bytes;
    for (const Parameter& parameter : operation.parameters) {
        const Form& form = *parameter.form;
        if (form.NeedsEntry()) {
            bytes.push_back(form.IsOut() ? FC_OUT_PARAM : FC_IN_PARAM);
            bytes.push_back(form.ArgumentWords());
            AppendNumber(bytes, parameter.entry, 2);
        } else {
            bytes.insert(bytes.end(), {FC_IN_PARAM_BASETYPE, form.baseType});
        }
    }
    bytes.insert(bytes.end(), {FC_RETURN_PARAM_BASETYPE, FC_LONG});  // the HRESULT
    return bytes;
}

}  // namespace

void LayOutProcedureFormats(Library& library) {
    Bytes& string = library.procedureFormats;
    std::map<Bytes, size_t> offsets;
    ForEachOperation(library, [&](const Interface&, Operation& operation) {
        Bytes entry = Describe(operation);
        auto [known, isNew] = offsets.emplace(entry, string.size());
        if (isNew) string.insert(string.end(), entry.begin(), entry.end());
        operation.format = known->second;
    });
}

}  // namespace generator
