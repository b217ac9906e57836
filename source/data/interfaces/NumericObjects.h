// Objects of numbers and booleans.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDTypeCode.h"

// Whoever has no copy works in the datum, whose address may come later. kNotImplementedErr: no number.
[[nodiscard]] MgErr JQNumericInterfaceFactory(FileTypeCode typeCode, OrNull<IJQTypeDescriptor*> typeDesc, OrNull<void*> data, bool makeCopy,
                                              OrNull<IJQData**> object);
[[nodiscard]] MgErr JQBooleanInterfaceFactory(OrNull<IJQTypeDescriptor*> typeDesc, OrNull<void*> data, bool makeCopy, OrNull<IJQData**> object);
