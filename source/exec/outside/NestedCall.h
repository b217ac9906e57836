// A call of a unit that the main thread makes from outside compiled code. Event loops that run
// during the call count as nested loops.
#pragma once
#include "components/Component.h"
#include "core/threads/ThThread.h"
#include "exec/systems/EContext.h"

class INestedCalls {
public:
    virtual void Enter() {}
    virtual void Leave() {}
    virtual bool IsInside() { return false; }
};

class NestedCall {
public:
    NestedCall() : m_isNested(GetCurrentECTX() && ThIsStartUpThread())
    {
        if (m_isNested)
            Component<INestedCalls>::Get().Enter();
    }
    ~NestedCall()
    {
        if (m_isNested)
            Component<INestedCalls>::Get().Leave();
    }
    NestedCall(const NestedCall&) = delete;
    NestedCall& operator=(const NestedCall&) = delete;

private:
    const bool m_isNested;
};
