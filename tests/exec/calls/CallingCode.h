// The clumps of calls.c, with the engine's routines that they call.
#pragma once
#include "exec/calls/SubKQCalls.h"
#include "exec/calls/SubrCalls.h"
#include "exec/systems/EContext.h"
#include "gencode/CallbackModule.h"
#include "support/LoadedCode.h"

// The data of each clump in variableStore.
struct CallData { DSHeader* callee; void* call; int callClass, home; volatile int left, done, strayed; volatile int inside, total, broken; };

// Clump code calls this to note which context it is running on. Both links are set, from the clump
// to the context and back, before the context's index is returned.
inline int32_t RunOn(QElement* clump)
{
    EContext* const runner = GetCurrentECTX();
    // A thread without a context cannot run clumps, so the test process ends here.
    if (!runner)
        abort();
    clump->runner = runner;
    runner->running = clump;
    return runner->index;
}

// The 7 in CallsCallbacks is the number of these routines.
inline const RTRoutine kCallRoutines[] = {AsRTRoutine(AcquireDSStaticProc), AsRTRoutine(ReleaseDSStaticProc), AsRTRoutine(KQEntrance),
                               AsRTRoutine(KQExit), AsRTRoutine(RunOn), AsRTRoutine(SubrKQEntrance), AsRTRoutine(SubrKQExit)};

class CallsCallbacks : public gencode::CallbackModule_T<CallsCallbacks, 96, 7> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "CallsCallbacks";
};

inline CodeBlock CallingCode()
{
    // Both the module and its registration last for the whole process, so repeated calls reuse one
    // object.
    static CallsCallbacks module(kCallRoutines);
    RegisterCallbackModule(&module);
    return CodeBlock::Load(CODE_BLOCKS "/calls.code");
}
