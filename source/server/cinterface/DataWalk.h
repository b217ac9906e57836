// How outside code walks through data, and makes it. Each function has two forms, for both in which types are known (TypeForms.h).
// Of an array it has the data block: the sizes, then the elements.
#pragma once
#include "server/cinterface/TypeForms.h"

extern "C" {

// Null for other types, and for a null type or datum.
// data: what an array's handle points to: the sizes, then the elements.
void* JQArrayGetNthElt(TypeDesc array, void* data, int32_t index, OrNull<TypeDesc*> element);  // its type, for which the place may be null
void* JQClustGetNthElt(TypeDesc cluster, void* data, int32_t index, OrNull<TypeDesc*> element);

// By records one goes from element to element: these move the record along, and give the element's place.
// Replaces the array's type record in array by that of its elements.
void* JQArrayFirstEltTDP(const int16_t** array, void* data, int32_t* size);
void* JQArrayNextEltTDP(TDP unused, void* current, int32_t size);
TDP JQClustGetFirstEltTDP(TDP cluster);
void* JQClustNextEltTDP(TDP* elementInOut, void* current);
// Nobody who has descriptors calls these: they report it.
void* JQArrayFirstEltTypeDesc(TypeDesc* array, void* data, int32_t* size);
void* JQArrayNextEltTypeDesc(TypeDesc element, void* current, int32_t size);
TypeDesc JQClustGetFirstEltTypeDesc(TypeDesc cluster);
void* JQClustNextEltTypeDesc(TypeDesc* element, void* current);

// The caller writes the sizes of the dimensions. Null: no array, or no memory. kArgErr: no array.
UHandle JQAllocateArrayTypeDesc(TypeDesc array, int32_t count);
UHandle JQAllocateArrayTDP(TDP array, int32_t count);
MgErr JQResizeArrayTypeDesc(TypeDesc array, int32_t count, UHandle* data);
MgErr JQResizeArrayTDP(TDP array, int32_t count, UHandle* data);

void* JQAllocateClusterTypeDesc(TypeDesc cluster, int32_t* size);  // zeros
void* JQAllocateClusterTDP(TDP cluster, int32_t* size);
void JQDisposeCluster(void* data);  // which one of these has made

MgErr DeflateDataWrapperTypeDesc(TypeDesc type, void* datum);  // disposes of the handles inside
MgErr DeflateDataWrapperTDP(TDP type, void* datum);
MgErr CopyDataTypeDesc(TypeDesc type, const void* source, void* destination);

}
