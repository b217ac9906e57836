// Shared variables, started once for all benchmarks that need them.
#pragma once
#include "variables/VariableComponent.h"

inline void StartVariables()
{
    [[maybe_unused]] static const MgErr started = VariableComponentInit();
}
