// Functions with which outside code walks through data, and creates it. Each exists for both forms
// of types (TypeForms.h). Arrays are passed as their data block: the sizes, then the elements.
#pragma once
#include "server/cinterface/TypeForms.h"

extern "C" {

// These return an element's address, and its type in *element. They return null if the type is no
// array or cluster, or if type or data is null. An array's data is what its handle points to.
void* JQArrayGetNthElt(TypeDesc array, void* data, int32_t index, OrNull<TypeDesc*> element);  // element may be null
void* JQClustGetNthElt(TypeDesc cluster, void* data, int32_t index, OrNull<TypeDesc*> element);

// These walk from element to element with flat records. They return the element's address and move
// the record on: JQArrayFirstEltTDP replaces the array's record by that of its elements.
void* JQArrayFirstEltTDP(const int16_t** array, void* data, int32_t* size);
void* JQArrayNextEltTDP(TDP unused, void* current, int32_t size);
TDP JQClustGetFirstEltTDP(TDP cluster);
void* JQClustNextEltTDP(TDP* elementInOut, void* current);
// Not needed for descriptors: these only report that they were called.
void* JQArrayFirstEltTypeDesc(TypeDesc* array, void* data, int32_t* size);
void* JQArrayNextEltTypeDesc(TypeDesc element, void* current, int32_t size);
TypeDesc JQClustGetFirstEltTypeDesc(TypeDesc cluster);
void* JQClustNextEltTypeDesc(TypeDesc* element, void* current);

// Allocate or resize an array. The caller writes the sizes of its dimensions. If the type is no
// array, the first two return null and the others kArgErr. Null also means that there is no memory.
UHandle JQAllocateArrayTypeDesc(TypeDesc array, int32_t count);
UHandle JQAllocateArrayTDP(TDP array, int32_t count);
MgErr JQResizeArrayTypeDesc(TypeDesc array, int32_t count, UHandle* data);
MgErr JQResizeArrayTDP(TDP array, int32_t count, UHandle* data);

void* JQAllocateClusterTypeDesc(TypeDesc cluster, int32_t* size);  // filled with zeros
void* JQAllocateClusterTDP(TDP cluster, int32_t* size);
void JQDisposeCluster(void* data);  // data must come from one of the two functions for allocating clusters

MgErr DeflateDataWrapperTypeDesc(TypeDesc type, void* datum);  // frees the handles inside the datum
MgErr DeflateDataWrapperTDP(TDP type, void* datum);
MgErr CopyDataTypeDesc(TypeDesc type, const void* source, void* destination);

}
