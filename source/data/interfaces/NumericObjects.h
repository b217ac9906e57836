// Objects for numbers and booleans.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDTypeCode.h"

// Creates an object for a number. Without makeCopy the object works on the datum directly, whose address may be set
// later. typeCode is kTCInt8 to kTCComplexExt, or the code of an enum. Returns kNotImplementedErr for other codes.
[[nodiscard]] MgErr JQNumericInterfaceFactory(int16_t typeCode, IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy,
                                              IJQData** object);  // with makeCopy, dataToKeep must not be null
// With makeCopy, dataToKeep must not be null.
[[nodiscard]] MgErr JQBooleanInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, IJQData** object);
