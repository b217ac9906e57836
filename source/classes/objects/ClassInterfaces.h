// Classes as the folders below reach them: units and the linker, types, and operations on whole values.
#pragma once
#include "core/MgErr.h"

void ProvideClasses(bool provide);
