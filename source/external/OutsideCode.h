// How code that was written elsewhere is called, by the engine and by programs. What it sets for the thread, such as how numbers are
// rounded, ends with the call. What it throws is the call's error, unless a setting lets it end the engine.
#pragma once
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/MgErr.h"
#include "platform/Tasks.h"
#include <type_traits>

struct EXT_CODE_HEADER;

// What call throws comes out of this call, also through code that was loaded without a word about its frames.
extern "C" int32_t CallKeepingRegisters(int32_t (*call)(void*), void* argument);

template <class Call> int32_t CallOutside(Call call, bool mayCatch = true)  // call() gives an int32_t
{
    const OutsideCall scope;
    const auto enter = [](void* wanted) -> int32_t { return (*static_cast<Call*>(wanted))(); };
    if (!mayCatch || !GetSetting("extFuncCatching"))
        return CallKeepingRegisters(enter, &call);
    try {
        return CallKeepingRegisters(enter, &call);
    } catch (...) {
        DBG_REPORT(kDWarn, "an exception came out of external code");
        return kExternalExceptionErr;
    }
}

// The routine with eight words in registers, and so many more behind them.
extern "C" int32_t CallByWords(const void* routine, const uint32_t* eightRegisters, OrNull<const uint32_t*> more, uint32_t count);

// For code that was loaded without a word about its frames. It throws with registers that it has changed, and compilers find some frames by
// such a register: not the one that calls it here.
template <class Result, class... Words> int32_t CallLoaded(Result (*routine)(Words...), std::type_identity_t<Words>... words)
{
    const uint32_t registers[8] = {uint32_t(uintptr_t(words))...};
    return CallByWords(reinterpret_cast<const void*>(routine), registers, nullptr, 0);
}

// Programs call the routines of a code-interface node by its own table. From now on that is such a call, too, until whoever wanted
// it gives the node back. Nodes of one module share its table. The main loop alone calls these. kMemErr
[[nodiscard]] MgErr GuardNode(EXT_CODE_HEADER* node);
void UnguardNode(EXT_CODE_HEADER* node);
