// Program units as lower folders reach them. The start provides it.
#pragma once
#include "components/IGexon.h"

IGexon* GetGexonInterface();

// [KQ "name" (0x...)], without any allocation.
void KQDebugStringToPStr(OrNull<const Gexon*> unit, PStr text);
