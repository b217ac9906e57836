// Functions for external code that holds the type of its data as a flat descriptor (FlatWalk.h). It calls them by
// name.
//
// A damaged type counts as missing: sizes are then 0, and functions that change data return kFailureErr. Types with
// short descriptors are cached.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

class JqVariant;

extern "C" {
int32_t AlignDatum(const int16_t* flatType, int32_t offset);
// Return 0 if the types are equal. CompareTDForCopy treats a cluster with one element like that element.
OUTSIDE_API int32_t CompareTD(int16_t** a, int16_t** b);
OUTSIDE_API int32_t CompareTDForCopy(int16_t** a, int16_t** b);
OUTSIDE_API int16_t* NthTDPtr(OrNull<int16_t*> flatType, int32_t index);  // type of an element of a cluster; null: there is none
MgErr TDStandardize(int16_t* flatType, Bool32 toStandard);  // converts between the form in memory and the form in files, in place
// Returns a new block, or null if there is no variant or its type has no flat form.
OUTSIDE_API int16_t* GetTypeFromJqVariant(OrNull<const JqVariant*> variant);

MgErr CopyData(int16_t** flatType, const void* source, void* destination);
MgErr CopyDataI16Ptr(const int16_t* flatType, const void* source, void* destination);
MgErr ResetToDefaultData(int16_t** flatType, void* datum);
int32_t DataSize(int16_t** flatType);
int32_t DeflateData(int16_t** flatType, OrNull<void*> start, void* end);  // disposes of the handles in the data
OUTSIDE_API int32_t DeflateSubData(int16_t** flatType, OrNull<void*> start, void* end);  // empties the handles in the data
OUTSIDE_API int32_t DeflateSubData_Old(int16_t** flatType, int32_t typeOffset, OrNull<void*> start, void* end);

int32_t FlatSize(int16_t** flatType, OrNull<const void*> datum);
OUTSIDE_API void* FlattenData(void* buffer, int16_t** flatType, OrNull<const void*> datum);  // returns the address after the last byte

// Resize an array. typeOffset is the offset of the element type in the flat type. Return kArgErr for a negative size.
MgErr SetArraySize(int16_t** flatType, int32_t typeOffset, int32_t dimensions, UHandle* array, int32_t count);
OUTSIDE_API MgErr SetArraySzAndInflateNewElt(int16_t** flatType, int32_t typeOffset, int32_t dimensions, UHandle* array, int32_t count);
OUTSIDE_API MgErr VectorResize(int16_t** elementType, UHandle* array, OrNull<UHandle> sizeOf);
// Resizes an array or a string that is the element elmtNum (from 0) of a cluster. The caller writes the length word
// of a string. Also returns kArgErr for a null handle, unless count is 0.
OUTSIDE_API MgErr CINSetArraySize(OrNull<UHandle> array, const int16_t* cluster, int32_t elmtNum, int32_t count);
}
