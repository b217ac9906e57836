// What calls by refnum have in common: their outputs begin empty, and a failed call leaves defaults.
#pragma once
#include "context/TargetExecBehavior.h"
#include "server/AppRefCore.h"

// Whoever is not interested in the text or the asynchronous reference passes null, and gets a place here.
template <class Async> class CallFrame {
public:
    CallFrame(PStr& errorText, Async**& async) : m_mayWait(async)
    {
        errorText = errorText ? errorText : m_text;
        async = async ? async : &m_async;
        errorText[0] = 0;
        *async = nullptr;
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

// The same for properties.
template <class Do> MgErr AskForVector(const AppRefCore* app, VectorOutcome* outcome, Do ask)
{
    *outcome = {.mayWait = outcome->mayWait};
    return outcome->mayWait || app->IsThisApp() ? ask() : kArgErr;
}

constexpr bool IsRealError(MgErr err) { return err != kNoErr && err != kInProgressErr; }

inline MgErr DefaultsAfterError(MgErr err, JQObjParamRec* vector, uint32_t from, uint32_t count)
{
    if (IsRealError(err))
        ResetVectToDefault(vector, int32_t(from), int32_t(count));
    return err;
}
