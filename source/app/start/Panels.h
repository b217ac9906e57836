// Front panels that are shown on other machines.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartPanels();
void StopPanels();
