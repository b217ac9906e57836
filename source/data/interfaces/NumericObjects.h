// Objects of numbers and booleans.
#pragma once
#include "data/interfaces/JQDataInterface.h"

// Whoever has no copy works in the datum, whose address may come later. kNotImplementedErr: no number.
[[nodiscard]] MgErr JQNumericInterfaceFactory(int16_t typeCode, IJQTypeDescriptor* typeDesc, void* data, bool makeCopy,
                                              IJQData** object);
[[nodiscard]] MgErr JQBooleanInterfaceFactory(IJQTypeDescriptor* typeDesc, void* data, bool makeCopy, IJQData** object);
