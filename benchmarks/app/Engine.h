// The engine with all its services up, in the process of the benchmark; made once.
#pragma once
#include "app/StartUp.h"

inline MgErr StartCoreAndSupport()
{
    static StartSequence core(CoreSteps()), support(SupportSteps());
    static const MgErr err = core.Start() ? kFailureErr : support.Start();
    return err;
}
