// What a unit's header has for the code that uses global units, outside functions and references.
#pragma once
#include "unitfile/Layout.h"

std::string LinkAccess(const UnitDescription& unit, const UnitLayout& layout);
