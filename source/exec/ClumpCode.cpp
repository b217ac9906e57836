#include "exec/ClumpCode.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/FloatingPointSupport.h"
#include "core/threads/Atomic.h"
#include "platform/Processor.h"
#include <cxxabi.h>

int32_t AtomicClearWord(int32_t* word) { return AtomicExchangeClear(word); }
int32_t AtomicTestAndSet(int32_t* word) { return AtomicExchangeSet(word); }

int32_t AtomicCompareAndSwap32(int32_t expected, int32_t newValue, int32_t* word)
{
    return AtomicCompareExchange(expected, newValue, word);
}

uint32_t PPCAsmF64ToU32(double value) { return Float64ToUInt32(value); }

// -- Exceptions

extern "C" const char BehindProgramCode[];
extern "C" void ReturnThrown();

extern "C" int32_t EndThrown(void* thrown)
{
    abi::__cxa_begin_catch(thrown);
    abi::__cxa_end_catch();
    DBG_REPORT(kDWarn, "an exception came out of a code-interface node");
    return kExternalExceptionErr;
}

static bool EndsInProgramCode(_Unwind_Context* context)
{
    const uintptr_t* const callersFrame = *reinterpret_cast<const uintptr_t* const*>(_Unwind_GetCFA(context));
    return callersFrame[1] != uintptr_t(BehindProgramCode) && GetSetting("extFuncCatching");
}

void CatchInProgramCode()
{
    gCodePersonality = [](int, _Unwind_Action actions, _Unwind_Exception_Class, _Unwind_Exception* thrown, _Unwind_Context* context) {
        if (actions & _UA_SEARCH_PHASE)
            return EndsInProgramCode(context) ? _URC_HANDLER_FOUND : _URC_CONTINUE_UNWIND;
        if (!(actions & _UA_HANDLER_FRAME))
            return _URC_CONTINUE_UNWIND;
        _Unwind_SetGR(context, 3, uintptr_t(thrown));
        _Unwind_SetGR(context, 4, _Unwind_GetIP(context));
        _Unwind_SetIP(context, uintptr_t(ReturnThrown));
        return _URC_INSTALL_CONTEXT;
    };
}
