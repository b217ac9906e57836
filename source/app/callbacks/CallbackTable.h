// For the tables of the routines that compiled program code calls: one line a slot, and a slot never moves, because
// programs hold the numbers. A new routine comes last in the table of its subject, whose GENCODE_MODULE counts one more. RESERVED slots
// aren't free: programs of other versions have numbers there.
#pragma once
#include "core/Guarded.h"
#include "app/callbacks/GencodeModules.h"
#include "gencode/CallbackModule.h"
#include <iterator>

// A routine as program code may call it: no exception leaves it. What programs get instead: null or nothing; the error, where the
// result is an error code; or the answer that is given here.
#define ROUTINE(name) AsRTRoutine(Guarded<&name>)
#define ERR_ROUTINE(name) AsRTRoutine(Guarded<&name, kErrorCode>)
#define ROUTINE_OR(name, answer) AsRTRoutine(Guarded<&name, answer>)
// One that throws nothing and must be called as it is: machine code, or a variable number of arguments.
#define BARE_ROUTINE(name) AsRTRoutine(&name)
// A routine whose whole work on this target is to answer.
#define ANSWERING(name, answer) AsRTRoutine(+[] { return int(answer); })
#define RESERVED NonExistantRoutine

// Behind a module's kRoutines: makes them the module of its category.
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
