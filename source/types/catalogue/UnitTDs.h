// Records about program units.
#pragma once
#include "types/core/descriptors/StaticTD.h"

const TDR& GetDCOOpDataFlagsDiagTD();  // the first field of a terminal's operate data
