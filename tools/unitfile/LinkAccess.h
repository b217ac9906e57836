// Returns the part of a unit's header through which the code uses global units, outside functions and
// references.
#pragma once
#include "unitfile/Layout.h"

std::string LinkAccess(const UnitDescription& unit, const UnitLayout& layout);
