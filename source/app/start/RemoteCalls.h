// Starts and stops calls between this engine and other engines.
#pragma once
#include "core/MgErr.h"

MgErr StartRemoteCalls();
void StopRemoteCalls();
