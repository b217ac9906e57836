// Macros for the tables of routines that compiled program code calls. Each slot has one line and must never
// move, because programs contain its number. Add a new routine at the end of the table for its subject, and
// increase the count in that table's GENCODE_MODULE. Don't reuse RESERVED slots: programs of other versions
// contain their numbers.
#pragma once
#include "core/Guarded.h"
#include "app/callbacks/GencodeModules.h"
#include "gencode/CallbackModule.h"
#include <iterator>

// Table entries for routines that may throw. No exception reaches the program. After one, ROUTINE returns
// null or nothing, ERR_ROUTINE the error code, and ROUTINE_OR the given answer.
#define ROUTINE(name) AsRTRoutine(Guarded<&name>)
#define ERR_ROUTINE(name) AsRTRoutine(Guarded<&name, kErrorCode>)
#define ROUTINE_OR(name, answer) AsRTRoutine(Guarded<&name, answer>)
// Table entry for a routine that never throws and must be called directly, because it is machine code or has
// a variable number of arguments.
#define BARE_ROUTINE(name) AsRTRoutine(&name)
// Table entry for a routine that only returns a fixed answer on this target.
#define ANSWERING(name, answer) AsRTRoutine(+[] { return int(answer); })
#define RESERVED NonExistantRoutine

// Makes kRoutines the callback module of its category. Use it after the table.
#define GENCODE_MODULE(Name, category, shortName, count)                                           \
    static_assert(std::size(gencode::shortName::kRoutines) == count);                                                 \
    namespace {                                                                                    \
    struct Name final : gencode::CallbackModule_T<Name, category, count> {                        \
        using CallbackModule_T::CallbackModule_T;                                                  \
        static constexpr const char* M_name = #Name;                                               \
    };                                                                                             \
    }                                                                                              \
    ICallbackModule* gencode::shortName::Module()                                                  \
    {                                                                                              \
        static Name S_inst(gencode::shortName::kRoutines);                                         \
        return &S_inst;                                                                            \
    }
