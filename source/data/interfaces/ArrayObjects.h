// Objects for arrays and for views of arrays.
#pragma once
#include "data/interfaces/JQDataInterface.h"
#include "platform/OutsideApi.h"
#include "types/kinds/containers/StridedData.h"

// Creates an object for an array. dataToKeep is the address of the array's handle, or the record of a view. With
// makeCopy the object owns a copy of the data, with interfaceOwnsData it owns the data itself; dataToKeep must not be
// null then. Otherwise the object works on the data directly. If the array isn't resizable, Clear does nothing, and
// Resize and Reshape return kFailureErr. Views are never resizable. A copy of a view is an array.
[[nodiscard]] MgErr JQUHandleArrayInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                                   bool resizable, IJQData** object);

// Returns the type of the block behind an array object; valid as long as the object exists. Returns null for a view
// or an object from outside code.
TDR* FindArrayStorage(IUnknown* array);

// The function to pass to SetNewArrayObjectProc.
[[nodiscard]] MgErr NewArrayObject(const TDR& arrayType, OrNull<UHandle> arrayGivenAway, IUnknown** object);
// Gives the address of the array's handle; valid as long as the object exists. For a view or an object from outside
// code, it reports the error and returns kFailureErr.
[[nodiscard]] MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** slot);

// Sets the size of the elements. Compiled code creates array objects whose type doesn't describe the elements, so an
// operation has to supply their size. A size of 0 changes nothing, and arrays with an element type and objects from
// outside code ignore the call. Returns kArgErr if the array has elements of another size.
[[nodiscard]] MgErr SetArrayElementSize(IJQArray* array, uint32_t eltSizeOrNone, uint32_t headerSize);
// Like SetArrayElementSize, for operations that know the type of the elements.
[[nodiscard]] MgErr SetArrayElementType(IUnknown* array, int32_t dimensions, const TDR& element);
bool HasUndescribedElements(IUnknown* array);   // true: not even the size of the elements is known
uint32_t GetArrayElementSize(IJQArray* array);  // 0: not known yet, or an object from outside code
// Stores a copy of an array whose elements have the same type as the object's. Returns kArgErr if the object's block
// has too little room.
[[nodiscard]] MgErr CopyIntoArrayObject(OrNull<UHandle> source, IJQArray* array);

// Gives the address of the first element, or of the element at the indices; null for an empty array. Returns
// kNoSuchElementErr for an index outside the array.
[[nodiscard]] MgErr GetArrayElementAddress(OrNull<IJQArray*> array, OrNull<const uint32_t*> indices, OrNull<uint8_t**> address);

// Copies the selected elements. An index of kWholeDimension selects a whole dimension. The destination has the
// dimensions that are selected as a whole; if there are none, it has one dimension with one element.
CPP_API [[nodiscard]] MgErr MoveElementsForIndexArrayCore(const uint32_t* indicesOrAll, const StridedData& source, const StridedData& destination);
