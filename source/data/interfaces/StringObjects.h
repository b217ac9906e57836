// Objects of strings, and the names that types have as such.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDR.h"

// Data: the slot of the string's handle. An object that neither copies nor owns works in the slot.
[[nodiscard]] MgErr JQStringInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                             IJQData** object);  // a copy is owned, too; both need data
[[nodiscard]] MgErr NewStringObject(OrNull<const void*> text, uint32_t length, IJQString** object);

// Makes room for so many bytes and keeps the text; a new string is empty. It never shrinks.
[[nodiscard]] MgErr ReserveLStrCapacity(LStrHandle* string, uint32_t capacity);

// Labels of a cluster's elements. kArgErr: no such element; kFailureErr: no element of that name.
[[nodiscard]] MgErr GetClusterElementName(uint32_t index, IJQString** name, const TDR& cluster);
[[nodiscard]] MgErr FindClusterElementByName(IJQString* name, int32_t* index, const TDR& cluster);
