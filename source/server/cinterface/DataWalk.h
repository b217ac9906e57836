// How outside code walks through data, and makes it. Each function has two forms, for both in which types are known (TypeForms.h).
// Of an array it has the data block: the sizes, then the elements.
#pragma once
#include "server/cinterface/TypeForms.h"

extern "C" {

// Null for other types, and for a null type or datum.
void* JQArrayGetNthElt(OrNull<TypeDesc> array, OrNull<void*> data, int32_t index, OrNull<TypeDesc*> element);  // its type, for which the place may be null
void* JQClustGetNthElt(OrNull<TypeDesc> cluster, OrNull<void*> data, int32_t index, OrNull<TypeDesc*> element);

// By records one goes from element to element: these move the record along, and give the element's place.
void* JQArrayFirstEltTDP(OrNull<TDP*> array, OrNull<void*> data, OrNull<int32_t*> size);
void* JQArrayNextEltTDP(TDP element, OrNull<void*> current, int32_t size);
TDP JQClustGetFirstEltTDP(OrNull<TDP> cluster);
void* JQClustNextEltTDP(OrNull<TDP*> element, OrNull<void*> current);
// Nobody who has descriptors calls these: they report it.
void* JQArrayFirstEltTypeDesc(TypeDesc* array, void* data, int32_t* size);
void* JQArrayNextEltTypeDesc(OrNull<TypeDesc> element, void* current, int32_t size);
TypeDesc JQClustGetFirstEltTypeDesc(OrNull<TypeDesc> cluster);
void* JQClustNextEltTypeDesc(TypeDesc* element, void* current);

// The caller writes the sizes of the dimensions. Null: no array, or no memory. kArgErr: no array.
UHandle JQAllocateArrayTypeDesc(OrNull<TypeDesc> array, int32_t count);
UHandle JQAllocateArrayTDP(OrNull<TDP> array, int32_t count);
MgErr JQResizeArrayTypeDesc(OrNull<TypeDesc> array, int32_t count, OrNull<UHandle*> data);
MgErr JQResizeArrayTDP(OrNull<TDP> array, int32_t count, OrNull<UHandle*> data);

void* JQAllocateClusterTypeDesc(OrNull<TypeDesc> cluster, OrNull<int32_t*> size);  // zeros
void* JQAllocateClusterTDP(OrNull<TDP> cluster, OrNull<int32_t*> size);
void JQDisposeCluster(OrNull<void*> data);

MgErr DeflateDataWrapperTypeDesc(OrNull<TypeDesc> type, OrNull<void*> datum);  // disposes of the handles inside
MgErr DeflateDataWrapperTDP(OrNull<TDP> type, OrNull<void*> datum);
MgErr CopyDataTypeDesc(OrNull<TypeDesc> type, OrNull<const void*> source, OrNull<void*> destination);

}
