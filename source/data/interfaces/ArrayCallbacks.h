// What compiled code calls to work on data through objects.
//
// Slots of objects may be empty, as they are before anything was stored.
#pragma once
#include "data/arrays/ArrayEdit.h"
#include "data/interfaces/JQDataInterface.h"
#include "types/core/DSTM.h"

// One-dimensional arrays. The result has room for eight bytes, and is all zeros for an index outside.
// result has room for 8 bytes.
MgErr IndexArrayInterface(OrNull<IJQArray**> vectorSlot, uint32_t index, OrNull<void*> result);  // an index outside gives zeros
// Only the size of count is read.
MgErr ResizeArrayInterface(uint32_t eltSizeOrNone, uint32_t headerSize, IJQArray** vectorSlot, OrNull<uint32_t**> count);
// Slices of zeros, as InsertIntoArray.
MgErr InsertIntoArrayInterface(IJQArray** filledSlot, int32_t dimensions, int32_t eltSize, int32_t headerSize, int32_t dimension, int32_t position,
                               int32_t count);

// Copies; what was in the destination is released. The first argument says nothing.
MgErr CopyArrayInterfaceToInterface(int32_t unused, IJQData* source, IJQData** slot);
MgErr CopyArrayInterfaceToHandle(int32_t unused, IJQData* source, UHandle* array);
MgErr CopyArrayHandleToInterface(int32_t unused, OrNull<UHandle> source, IJQArray** slot);

// The sizes of another array of as many dimensions.
MgErr FlatArrayInterfaceResize(IJQArray** filledSlot, IJQArray* sizesOf);

// Without elements, an array has no data and nothing but zeros in its specifier. kArgErr: it has another number of dimensions.
MgErr GetArrayInterfaceDataPtr(OrNull<IJQArray*> array, OrNull<uint8_t**> first);
MgErr GetArrayInterfaceDimSize(OrNull<IJQArray*> array, uint32_t dimensions, OrNull<uint32_t*> firstSize);
MgErr GetArraySpecifier(OrNull<IJQArray*> array, uint32_t dimensions, OrNull<ArraySpecifier*> specifier);

// The object works in the datum, whose type is the map's entry. Resizable: 1.
MgErr ConvertJQDataToInterface(const DSTM* map, int32_t tmi, OrNull<void*> datum, IJQData** object, TrueIfOne resizable);
// Stores the object's datum, or a copy where others have it too, and ends the caller's reference. Clusters stay as they are: their
// objects work in the data space itself.
MgErr ConvertInterfaceToJQData(IJQData* objectGivenAway, void* datum);
int32_t ReleaseInterfaceToData(OrNull<IJQData**> slot);  // the references left
MgErr SetInterfaceDataPtr(IJQData* object, void* datumToKeep);
