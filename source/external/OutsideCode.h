// Calls outside code for the engine and for programs. Changes that the code makes to the thread's state, such
// as the rounding mode, end with the call. If the code throws, the call returns an error, unless a setting
// lets exceptions end the engine.
#pragma once
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/MgErr.h"
#include "platform/Tasks.h"
#include <type_traits>

struct EXT_CODE_HEADER;

// Calls the function and lets its exceptions pass to the caller, even through code that was loaded without
// unwind tables.
extern "C" int32_t CallKeepingRegisters(int32_t (*call)(void*), void* argument);

// call() must return an int32_t. Returns kExternalExceptionErr if it throws.
template <class Call> int32_t CallOutside(Call call, bool mayCatch = true)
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

// Calls the routine with eight words in registers and count further words on the stack.
extern "C" int32_t CallByWords(const void* routine, const uint32_t* eightRegisters, OrNull<const uint32_t*> more, uint32_t count);

// Calls code that was loaded without unwind tables. If such code throws, registers that it changed aren't
// restored. Compilers use such a register to find some stack frames, but not the frame that makes this call.
template <class Result, class... Words> int32_t CallLoaded(Result (*routine)(Words...), std::type_identity_t<Words>... words)
{
    const uint32_t registers[8] = {uint32_t(uintptr_t(words))...};
    return CallByWords(reinterpret_cast<const void*>(routine), registers, nullptr, 0);
}

// GuardNode makes a program's calls to the routines of a code-interface node safe in the way of CallOutside,
// although programs call them directly through the node's table. UnguardNode ends this. Nodes of one module
// share a table. Call both only on the main loop. Returns kMemErr when memory is exhausted.
[[nodiscard]] MgErr GuardNode(EXT_CODE_HEADER* node);
void UnguardNode(EXT_CODE_HEADER* node);
