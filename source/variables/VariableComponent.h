// The start and the end of shared variables. Both run on the main thread: before the first unit is loaded, and after the
// linker and all modules have let go of the last one.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr VariableComponentInit();
void VariableComponentUninit();
