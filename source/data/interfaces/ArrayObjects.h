// Objects of arrays and of views into arrays.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "platform/OutsideApi.h"
#include "types/kinds/containers/StridedData.h"

// Data: the slot of the array's handle, or the record of a view. An object that neither copies nor owns works there.
// Resizable: else Clear does nothing, and Resize and Reshape are kFailureErr, as for all views. A copy of a view is an array.
[[nodiscard]] MgErr JQUHandleArrayInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                                   bool resizable, IJQData** object);  // a copy is owned, too; both need data

// The type of the block behind an array object, as long as that lives. Null: a view, or an object from outside.
TDR* FindArrayStorage(IUnknown* array);

// For SetNewArrayObjectProc.
[[nodiscard]] MgErr NewArrayObject(const TDR& arrayType, OrNull<UHandle> arrayGivenAway, IUnknown** object);
// The slot of the handle, as long as the object lives. kFailureErr, reported: a view, or an object from outside.
[[nodiscard]] MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** slot);

// Where compiled code makes an array object, the type leaves out what the elements are. Only their size is known, once an
// operation tells it; 0 tells nothing. Arrays with an element type, and objects from outside, take no notice. kArgErr: the
// array has others.
[[nodiscard]] MgErr SetArrayElementSize(IJQArray* array, uint32_t eltSizeOrNone, uint32_t headerSize);
// The same for an operation that knows the type of the elements.
[[nodiscard]] MgErr SetArrayElementType(IUnknown* array, int32_t dimensions, const TDR& element);
bool HasUndescribedElements(IUnknown* array);   // nobody has told even their size
uint32_t GetArrayElementSize(IJQArray* array);  // 0: nobody has told yet, or an object from outside
// Stores a copy of an array whose elements are like the object's. kArgErr: its block has no room for as many of those.
[[nodiscard]] MgErr CopyIntoArrayObject(OrNull<UHandle> source, IJQArray* array);

// The first element, or the one at the indices; null for an empty array. kNoSuchElementErr: an index outside.
[[nodiscard]] MgErr GetArrayElementAddress(OrNull<IJQArray*> array, OrNull<const uint32_t*> indices, OrNull<uint8_t**> address);

// Copies the elements that indices select, with kWholeDimension for all of one. The destination has the dimensions that
// are selected as a whole or, without any, one of one element.
OUTSIDE_API [[nodiscard]] MgErr MoveElementsForIndexArrayCore(const uint32_t* indicesOrAll, const StridedData& source, const StridedData& destination);
