// Objects that represent types.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDR.h"

// Returns the type that the object represents; valid as long as the object exists. Returns null for objects from
// outside code, because the address that they return can't be trusted.
const TDR* FindTDR(OrNull<IJQTypeDescriptor*> object);
// Returns the identifier of the interface for types with this code, or null if there are no such objects.
const _GUID* TypeInterfaceOf(TDTypeCode typeCode);
