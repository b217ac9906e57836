// The properties of program units, through a reference. Main loop.
#pragma once
#include "server/KQRef.h"

// The datum is of the property's type; null: nothing happens. 1028: there is no such property; 1043, 53: not here; 1013: only where
// units are edited; 1029: it can't be written.
MgErr KQGetAttribute(KQRef* ref, uint32_t property, void* data, PStr errorText);
MgErr KQSetAttribute(KQRef* ref, uint32_t property, void* data, PStr errorText, DSHeader* callerData);
