// Starts the type descriptors, with what they need of other folders, and stops them. On the main loop's thread, while
// nobody else uses them.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr InitTypeDesc();  // before any program unit is loaded
MgErr UninitTypeDesc();
