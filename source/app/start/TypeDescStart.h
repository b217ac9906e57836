// Starts and stops the type descriptors, and connects them with other folders. Call on the thread of the main
// loop, while no other thread uses type descriptors.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr InitTypeDesc();  // call before any program unit is loaded
MgErr UninitTypeDesc();
