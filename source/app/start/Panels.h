// Starts and stops front panels shown on other machines.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartPanels();
void StopPanels();
