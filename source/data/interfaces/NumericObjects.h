// Objects of numbers and booleans.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDTypeCode.h"

// Whoever has no copy works in the datum, whose address may come later. kNotImplementedErr: no number.
// typeCode: kTCInt8 to kTCComplexExt, or that of an enum.
[[nodiscard]] MgErr JQNumericInterfaceFactory(int16_t typeCode, IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy,
                                              IJQData** object);  // a copy needs data
[[nodiscard]] MgErr JQBooleanInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, IJQData** object);  // a copy needs data
