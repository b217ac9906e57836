// What calls by refnum have in common: their outputs begin empty, and a failed call leaves defaults.
#pragma once
#include "context/TargetExecBehavior.h"
#include "server/AppRefCore.h"

// Of who opens a unit: if he is not interested in the text or the asynchronous reference he passes null, and gets a place here.
template <class Async> class CallFrame {
public:
    CallFrame(OrNull<PStr>& errorTextInOut, OrNull<Async**>& asyncInOut) : m_mayWait(asyncInOut)
    {
        errorTextInOut = errorTextInOut ? errorTextInOut : m_text;
        asyncInOut = asyncInOut ? asyncInOut : &m_async;
        errorTextInOut[0] = 0;
        *asyncInOut = nullptr;
    }
    CallFrame(const CallFrame&) = delete;
    CallFrame& operator=(const CallFrame&) = delete;

    bool MayWait() const { return m_mayWait; }  // there is a place for an answer that comes later
    // Another machine answers later: who has no place for the answer doesn't ask it.
    template <class Do> MgErr Ask(const AppRefCore* app, Do ask) const { return m_mayWait || app->IsThisApp() ? ask() : kArgErr; }

private:
    const bool m_mayWait;
    uint8_t m_text[256];
    Async* m_async;
};

// The same for properties and methods.
template <class Outcome, class Do> MgErr AskFor(const AppRefCore* app, Outcome* outcome, Do ask)  // ask() gives a MgErr
{
    *outcome = Outcome{.mayWait = outcome->mayWait};
    return outcome->mayWait || app->IsThisApp() ? ask() : kArgErr;
}

constexpr bool IsRealError(MgErr err) { return err != kNoErr && err != kInProgressErr; }

inline MgErr DefaultsAfterError(MgErr err, const PropertyCall& call, uint32_t fromIndex)
{
    if (IsRealError(err))
        ResetVectToDefault(call.entries.data(), int32_t(fromIndex), int32_t(call.entries.size()));
    return err;
}
inline MgErr DefaultsAfterError(MgErr err, const JQMethCallRec& call)
{
    if (IsRealError(err))
        ResetVectToDefault(call.parameters, 0, call.count);
    return err;
}
