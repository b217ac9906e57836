// What a unit's file says about the shared variables that it uses.
#pragma once
#include "types/core/variants/JQDataWriter.h"
#include "unitfile/Layout.h"

// How the variable is set up: whether it has time stamps; on the network its address and two numbers for the module; for a
// channel its address, whether it is always reached through the network, and the sizes of a FIFO for that; these also for cells
// and FIFOs.
TDR VariableConfigTD(const UnitVariable& variable);

// Both throw an MgErr. The second is the data space's side: where the linker fills in what the code works with.
void WriteVariableOfUnit(JQDataWriter& writer, const UnitVariable& variable);
void WriteVariableOfDataSpace(JQDataWriter& writer, const UnitVariable& variable, int32_t place);
