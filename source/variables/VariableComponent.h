// Starts and ends the component for shared variables. Call both on the main thread: the first
// before any unit is loaded, the second after the linker and all modules have released the last
// variable.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr VariableComponentInit();
void VariableComponentUninit();
