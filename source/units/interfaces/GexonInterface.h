// Program units as lower folders reach them. The start provides it.
#pragma once
#include "headless/interfaces/IGexon.h"

IGexon* GetGexonInterface();
