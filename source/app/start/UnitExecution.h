// Starts and stops the execution of program units.
#pragma once
#include "core/MgErr.h"

MgErr StartUnitExecution();
void StopUnitExecution();
