// What a unit's file says about the shared variables that it uses.
#pragma once
#include "types/core/variants/JQDataWriter.h"
#include "unitfile/Layout.h"

// How the variable is set up: whether it has time stamps; on the network its address and two numbers for the module.
TDR VariableConfigTD(bool onNetwork);

// Both throw an MgErr. The second is the data space's side: where the linker fills in what the code works with.
void WriteVariableOfUnit(JQDataWriter& writer, const UnitVariable& variable);
void WriteVariableOfDataSpace(JQDataWriter& writer, const UnitVariable& variable, int32_t place);
