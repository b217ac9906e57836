// Registers the interfaces through which lower folders use classes: units and the linker, types, and operations on
// whole values.
#pragma once
#include "core/MgErr.h"

void ProvideClasses(bool provide);
