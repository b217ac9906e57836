// The steps of the start that let program units run.
#pragma once
#include "core/MgErr.h"

MgErr StartUnitExecution();
void StopUnitExecution();
