// Calls from and to other engines.
#pragma once
#include "core/MgErr.h"

MgErr StartRemoteCalls();
void StopRemoteCalls();
