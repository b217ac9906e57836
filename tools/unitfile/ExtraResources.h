// Adds resources that only some units' files have, apart from code and data.
#pragma once
#include "unitfile/UnitFile.h"

void AddExtraResources(const UnitDescription& unit, UnitResources* resources);  // throws an MgErr
