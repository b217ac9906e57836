// Objects for strings, including the names that types return as string objects.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "types/core/descriptors/TDR.h"

// Creates an object for a string. dataToKeep is the address of the string's handle. With makeCopy the object owns a
// copy of the string, with interfaceOwnsData it owns the string itself; dataToKeep must not be null then. Otherwise
// the object works on this handle directly.
[[nodiscard]] MgErr JQStringInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                             IJQData** object);
[[nodiscard]] MgErr NewStringObject(OrNull<const void*> text, uint32_t length, IJQString** object);

// Reserves room for capacity bytes and keeps the text; a new string is empty. The block never shrinks.
[[nodiscard]] MgErr ReserveLStrCapacity(LStrHandle* string, uint32_t capacity);

// Find the labels of a cluster's elements. Return kArgErr if the element doesn't exist, and kFailureErr if no element
// has that name.
[[nodiscard]] MgErr GetClusterElementName(uint32_t index, IJQString** name, const TDR& cluster);
[[nodiscard]] MgErr FindClusterElementByName(IJQString* name, int32_t* index, const TDR& cluster);
