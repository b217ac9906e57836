// What only some units' files have beside their code and data.
#pragma once
#include "unitfile/UnitFile.h"

void AddExtraResources(const UnitDescription& unit, UnitResources* resources);  // throws an MgErr
