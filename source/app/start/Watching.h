// Those who watch programs run: the debugger of each unit.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartWatching();
void StopWatching();
