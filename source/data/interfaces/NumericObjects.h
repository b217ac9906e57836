// Objects of numbers and booleans.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDTypeCode.h"

using NumberTypeCode16 = int16_t;  // kTCInt8 to kTCComplexExt, or that of an enum

// Whoever has no copy works in the datum, whose address may come later. kNotImplementedErr: no number.
[[nodiscard]] MgErr JQNumericInterfaceFactory(NumberTypeCode16 typeCode, IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy,
                                              IJQData** object);  // a copy needs data
[[nodiscard]] MgErr JQBooleanInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, IJQData** object);  // a copy needs data
