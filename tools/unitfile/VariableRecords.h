// Writes the records about shared variables in a unit's file.
#pragma once
#include "types/core/variants/JQDataWriter.h"
#include "unitfile/Layout.h"

// Returns the type of a variable's configuration. This says whether the variable has time stamps; a variable
// on the network has its address and two numbers for the module instead. A channel has its address, whether
// it is always reached through the network, and the sizes of a FIFO for that. Cells and FIFOs have these
// sizes too.
TDR VariableConfigTD(const UnitVariable& variable);

// Both throw an MgErr. WriteVariableOfDataSpace writes the record that tells the linker where to store what
// the code needs to use the variable.
void WriteVariableOfUnit(JQDataWriter& writer, const UnitVariable& variable);
void WriteVariableOfDataSpace(JQDataWriter& writer, const UnitVariable& variable, int32_t place);
