// The types of settings that come from the editions with a screen: colours, rectangles and fonts.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"

// Starts after the configuration manager and stops before it; whoever starts it sees to that.
BasicService* ConfigUITypesService();

// 0x00RRGGBB, or 0x01000000 plus the number of a system colour. What is no colour gives 0, and *valid, which may be
// null, becomes 0 too.
uint32_t ConfigCheckColor(uint32_t color, int32_t* valid);
