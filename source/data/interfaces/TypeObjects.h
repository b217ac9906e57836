// Objects of types.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDR.h"

// The type behind the object, as long as that lives. Null for objects from outside: what they hand out as the address of a
// type could be anything.
const TDR* FindTDR(OrNull<IJQTypeDescriptor*> object);
// The interface that the object for a type code has; null: there are no such objects.
const _GUID* TypeInterfaceOf(TDTypeCode typeCode);
