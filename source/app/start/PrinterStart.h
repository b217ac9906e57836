// Starts the component that prints typed data, and gives it the engine's texts.
#pragma once
#include "core/MgErr.h"

MgErr StartPrinter();
void StopPrinter();
