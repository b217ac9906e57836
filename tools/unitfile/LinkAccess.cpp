#include "unitfile/LinkAccess.h"
#include "types/kinds/containers/TDArray.h"

// The engine reads an array of a fixed size only into one of the same size, and such a text only into one that isn't empty.
static std::string RoomForValue(const DatumType& type)
{
    if (type.isFixed && type.td.IsString())
        return "if (!TextLength(*to)) FlatHandleResize(1, sizeof(struct LStr), to, 1, 1); ";
    std::string sizes;
    for (uint32_t i = 0; IsFixedArray(type.td) && i < TDRArray(type.td).GetNumDims(); i++)
        sizes += ", " + std::to_string(DeclaredCapacity(TDRArray(type.td).GetDimSize(i)));
    return sizes.empty() ? "" : "ResizeArray(to" + sizes + "); ";
}

// Values without handles are passed and returned. For all others, the code passes the address of
// its own copy.
static std::string ValueAccess(const UsedGlobal& global, uint32_t i, int32_t place)
{
    const UnitDatum& value = global.values[i];
    const std::string name = global.name + "_" + value.name, &type = value.type.cType, where = "GLOBAL_AT(" + std::to_string(place) + "), " + std::to_string(i);
    if (value.type.flat)
        return "static inline " + type + " Read_" + name + "(void) { " + type + " value = {0}; ReadFlatTransferData(" + where + ", &value, gElement, 0); return value; }\n" +
               "static inline int Write_" + name + "(" + type + " value) { return WriteJQGlobal(" + where + ", &value, gElement, 0); }\n";
    return "static inline int Read_" + name + "(" + type + "* to) { " + RoomForValue(value.type) + "return ReadDCOTransferData(" + where + ", to, kTheNewest, gElement, 0); }\n" +
           "static inline int Write_" + name + "(" + type + "* from) { return WriteJQGlobal(" + where + ", from, gElement, 0); }\n";
}

// `number` counts the lines "call" and "function": see OwnCallRecord.
static std::string FunctionAccess(const OutsideFunction& function, int32_t record, uint32_t number)
{
    const std::string &name = function.name, place = std::to_string(record), line = std::to_string(number);
    const std::string calls = "(struct OutsidePlace){" + place + ", " + std::to_string(OutsideCallSize(function)) + "}, ";
    const std::string made = "OutsideCallOf(" + calls + line + ")";
    std::string types, params, stored, passed;
    for (uint32_t i = 0; i < function.takes.size(); i++) {
        const std::string &type = function.takes[i].cType, param = "value" + std::to_string(i), slot = "*(" + type + "*)(call->values + " + std::to_string(8 * i) + ")";
        types += (i ? ", " : "") + type;
        params += type + " " + param + ", ";
        stored += "    " + slot + " = " + param + ";\n";
        passed += (i ? ", " : "") + slot;
    }
    return "\n/* \"return Call_" + name + "(..., Next);\" calls " + function.function + " of " + function.library + ", then Next. */\n" +
           "static int Enter_" + name + "(struct OutsideCall* call)\n{\n" +
           "    call->result = ((int (*)(" + (types.empty() ? "void" : types) + "))call->function)(" + passed + ");\n    return 0;\n}\n" +
           "static inline MUST_BE_RETURNED ResumePoint Call_" + name + "(" + params + "ResumePoint (*next)(struct QElement*))\n{\n" +
           "    struct OutsideCall* call = NewOutsideCall(" + calls + "OwnCallRecord(" + line + "));\n" + stored + "    return EnterLibrary(" + place + ", call, Enter_" + name + ", next);\n}\n" +
           "#define " + name + "_result (*ResultOfOutsideCall(" + made + "))\n" +
           "#define " + name + "_error (*ErrorOfOutsideCall(" + made + "))\n";
}

std::string LinkAccess(const UnitDescription& unit, const UnitLayout& layout)
{
    std::string text, functions, references;
    for (uint32_t i = 0; i < unit.globals.size(); i++)
        for (uint32_t value = 0; value < unit.globals[i].values.size(); value++)
            text += ValueAccess(unit.globals[i], value, layout.Global(i));
    for (uint32_t i = 0; i < unit.functions.size(); i++) {
        text += FunctionAccess(unit.functions[i], layout.Function(i).record, unit.calls.size() + i);
        functions += "{" + std::to_string(layout.Function(i).record) + ", " + std::to_string(OutsideCallSize(unit.functions[i])) + "}, ";
    }
    for (uint32_t i = 0; i < unit.references.size(); i++) {
        const StaticReference& reference = unit.references[i];
        text += "#define " + reference.name + " (*(unsigned*)UNIT_AT(" + std::to_string(layout.Reference(i).number) + "))\n";
        references += "{" + std::to_string(layout.Reference(i).dataSpace) + ", " + (reference.calls ? "kStaticReferenceCalls" : "0") + "}, ";
    }
    return text + "static const struct OutsidePlace kFunctions_[] = {" + functions + "};\nstatic const struct StaticReference kReferences_[] = {" + references + "};\nUNIT_LINKS(kFunctions_, kReferences_)\n";
}
