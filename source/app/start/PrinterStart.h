// The printer of typed data, with the engine's texts.
#pragma once
#include "core/MgErr.h"

MgErr StartPrinter();
void StopPrinter();
