// The protocol of the development host among the engine's components, from before the first context opens.
#pragma once
#include "core/MgErr.h"

MgErr StartHostProtocol();
void StopHostProtocol();
