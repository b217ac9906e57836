// What calls by refnum share: outputs are empty at first, and have default values after an error.
#pragma once
#include "context/TargetExecBehavior.h"
#include "server/AppRefCore.h"

// For functions that open units. A caller that doesn't need the error text or the asynchronous
// reference passes null; this class then provides the place.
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

    bool MayWait() const { return m_mayWait; }  // whether the caller can take an answer that comes later
    // Returns kArgErr for an application of another machine if the caller can't take an answer that
    // comes later.
    template <class Do> MgErr Ask(const AppRefCore* app, Do ask) const { return m_mayWait || app->IsThisApp() ? ask() : kArgErr; }

private:
    const bool m_mayWait;
    uint8_t m_text[256];
    Async* m_async;
};

// Clears the outcome and calls ask(), for properties and methods. Returns kArgErr for an
// application of another machine if the caller can't wait.
template <class Outcome, class Do> MgErr AskFor(const AppRefCore* app, Outcome* outcome, Do ask)  // ask() returns a MgErr
{
    *outcome = Outcome{.mayWait = outcome->mayWait};
    return outcome->mayWait || app->IsThisApp() ? ask() : kArgErr;
}

constexpr bool IsRealError(MgErr err) { return err != kNoErr && err != kInProgressErr; }

inline MgErr DefaultsAfterError(MgErr err, const PropertyCall& call, uint32_t fromIndex)
{
    if (IsRealError(err) && call.caller.StillWaits())
        ResetVectToDefault(call.entries.data(), int32_t(fromIndex), int32_t(call.entries.size()));
    return err;
}
inline MgErr DefaultsAfterError(MgErr err, const JQMethCallRec& call)
{
    if (IsRealError(err) && call.caller.StillWaits())
        ResetVectToDefault(call.parameters, 0, call.count);
    return err;
}
