// What external code may do with data whose type it holds as a flat descriptor (FlatWalk.h). It calls these by name.
//
// A record that cannot be read is like none: sizes are 0, and changes of data kFailureErr. Types of short records are remembered.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

class JqVariant;

extern "C" {
int32_t AlignDatum(const int16_t* flatType, int32_t offset);
// 0: the same type. The second one takes a cluster of one element for that element.
OUTSIDE_API int32_t CompareTD(int16_t** a, int16_t** b);
OUTSIDE_API int32_t CompareTDForCopy(int16_t** a, int16_t** b);
OUTSIDE_API int16_t* NthTDPtr(OrNull<int16_t*> flatType, int32_t index);  // the record of a cluster's element; null: none
MgErr TDStandardize(int16_t* flatType, Bool32 toStandard);  // from the form in memory to that of files, or back, in place
OUTSIDE_API int16_t* GetTypeFromJqVariant(OrNull<const JqVariant*> variant);  // a new block; null: no variant, or its type has no flat form

MgErr CopyData(int16_t** flatType, const void* source, void* destination);
MgErr CopyDataI16Ptr(const int16_t* flatType, const void* source, void* destination);
MgErr ResetToDefaultData(int16_t** flatType, void* datum);
int32_t DataSize(int16_t** flatType);
int32_t DeflateData(int16_t** flatType, OrNull<void*> start, void* end);  // disposes of the handles inside
OUTSIDE_API int32_t DeflateSubData(int16_t** flatType, OrNull<void*> start, void* end);  // empties them
OUTSIDE_API int32_t DeflateSubData_Old(int16_t** flatType, int32_t typeOffset, OrNull<void*> start, void* end);

int32_t FlatSize(int16_t** flatType, OrNull<const void*> datum);
OUTSIDE_API void* FlattenData(void* buffer, int16_t** flatType, OrNull<const void*> datum);  // behind the last byte

// The type is that of the elements, at an offset in the record. kArgErr: a negative size.
MgErr SetArraySize(int16_t** flatType, int32_t typeOffset, int32_t dimensions, UHandle* array, int32_t count);  // typeOffset: to that of the elements
OUTSIDE_API MgErr SetArraySzAndInflateNewElt(int16_t** flatType, int32_t typeOffset, int32_t dimensions, UHandle* array, int32_t count);  // as above
OUTSIDE_API MgErr VectorResize(int16_t** elementType, UHandle* array, OrNull<UHandle> sizeOf);
// Of an array or a string that is an element of a cluster. The length word of a string is the caller's. kArgErr: also for
// a null handle, unless it is to stay empty.
OUTSIDE_API MgErr CINSetArraySize(OrNull<UHandle> array, const int16_t* cluster, int32_t elmtNum, int32_t count);  // elmtNum: from 0. array null: only for count 0
}
