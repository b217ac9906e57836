// Program units as lower folders reach them. The start provides it.
#pragma once
#include "headless/interfaces/IGexon.h"

IGexon* GetGexonInterface();

// [KQ "name" (0x...)], without any allocation.
void KQDebugStringToPStr(const Gexon* unit, PStr text);
