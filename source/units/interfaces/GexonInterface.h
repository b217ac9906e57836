// The interface through which lower folders use program units. It is registered at the start.
#pragma once
#include "components/IGexon.h"

IGexon* GetGexonInterface();

// Writes [KQ "name" (0x...)] into `text` without allocating memory.
void KQDebugStringToPStr(OrNull<const Gexon*> unit, PStr text);
