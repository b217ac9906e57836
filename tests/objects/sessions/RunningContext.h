// Lets the calling thread run a program, until the end of the scope, in a context without an application.
#pragma once
#include "context/JQContext.h"
#include "data/DataImports.h"

class RunningContext : public IRunningCode {
public:
    RunningContext() { Component<IRunningCode>::Provide(this); }
    ~RunningContext() { Component<IRunningCode>::Provide(nullptr); }
    const JQContext* GetContextOfRunningClump() override { return reinterpret_cast<const JQContext*>(m_empty); }

private:
    alignas(JQContext) char m_empty[sizeof(JQContext)] = {};
};
