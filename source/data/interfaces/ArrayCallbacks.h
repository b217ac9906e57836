// Functions that compiled code calls to work on data through objects. A slot is the address of a variable that holds
// an object, or null as long as no object was stored.
#pragma once
#include "data/arrays/ArrayEdit.h"
#include "data/interfaces/JQDataInterface.h"
#include "types/core/DSTM.h"

// Reads an element of an array with one dimension. result has room for 8 bytes, and is filled with zero if the index
// is outside the array.
MgErr IndexArrayInterface(OrNull<IJQArray**> vectorSlot, uint32_t index, OrNull<void*> result);
// Resizes an array with one dimension. count is an array of which only the size is read.
MgErr ResizeArrayInterface(uint32_t eltSizeOrNone, uint32_t headerSize, IJQArray** vectorSlot, OrNull<uint32_t**> count);
// Inserts slices of zeros, like InsertIntoArray.
MgErr InsertIntoArrayInterface(IJQArray** filledSlot, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position,
                               int32_t count);

// Copy arrays, and release the old value of the destination.
MgErr CopyArrayInterfaceToInterface(int32_t unused, IJQData* source, IJQData** slot);
MgErr CopyArrayInterfaceToHandle(int32_t unused, IJQData* source, UHandle* array);
MgErr CopyArrayHandleToInterface(int32_t unused, OrNull<UHandle> source, IJQArray** slot);

// Gives the array the sizes of another array with the same number of dimensions.
MgErr FlatArrayInterfaceResize(IJQArray** filledSlot, IJQArray* sizesOf);

// An array without elements has a null data pointer, and its specifier is all zeros. The functions return kArgErr if
// the array has another number of dimensions.
MgErr GetArrayInterfaceDataPtr(OrNull<IJQArray*> array, OrNull<uint8_t**> first);
MgErr GetArrayInterfaceDimSize(OrNull<IJQArray*> array, uint32_t dimensions, OrNull<uint32_t*> firstSize);
MgErr GetArraySpecifier(OrNull<IJQArray*> array, uint32_t dimensions, OrNull<ArraySpecifier*> specifier);

// Creates an object that works directly on the datum, whose type is that of the entry tmi in the map. resizable
// applies to arrays.
MgErr ConvertJQDataToInterface(const DSTM* map, int32_t tmi, OrNull<void*> datum, IJQData** object, TrueIfOne resizable);
// Stores the object's datum, or a copy if other code also holds references to the object, and releases the caller's
// reference. Clusters aren't stored, because their objects work directly on the data space.
MgErr ConvertInterfaceToJQData(IJQData* objectGivenAway, void* datum);
int32_t ReleaseInterfaceToData(OrNull<IJQData**> slot);  // returns the number of remaining references
MgErr SetInterfaceDataPtr(IJQData* object, void* datumToKeep);
