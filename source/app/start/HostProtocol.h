// Starts and stops the protocol of the development host. Start it before the first context opens.
#pragma once
#include "core/MgErr.h"

MgErr StartHostProtocol();
void StopHostProtocol();
