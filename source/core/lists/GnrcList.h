// Two kinds of lists in handles, without locks. GenericList... holds records of one size, and FixedGenericList... is
// its version with fixed capacity in a plain block. HObjList... holds object pointers. Wrong use is reported, and the
// call returns a neutral result.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

struct GnrcListRec {
    int32_t capacity;
    int32_t count;
    int32_t elementSize;
    int32_t reserved;
    // followed by the elements; unused elements are zero
};
static_assert(sizeof(GnrcListRec) == 16);
using GnrcList = GnrcListRec**;
using FixedGenericList = GnrcListRec*;
using ElementCompare = int32_t (*)(const void* element, const void* candidate);  // returns 0 if the elements match

// Every call passes the expected element size; a list with another size is refused. Positions outside the list are
// moved to its nearest end, so 0x7FFFFFFF means the end. Searches run from the last element to the first.

CPP_API GnrcList GenericListNew(int32_t capacity, int32_t elementSize);  // returns null if memory is exhausted
CPP_API MgErr GenericListDispose(OrNull<GnrcList> list);
CPP_API int32_t GenericListNElts(OrNull<GnrcList> list, int32_t elementSize);
// A full list grows by growBy elements, at least 1. element must not lie in the list, because growing may move it.
// Returns kArgErr if the call is refused, and kMemErr if memory is exhausted, or if the list is full and growBy is 0.
[[nodiscard]] MgErr GenericListInsert(GnrcList list, const void* element, int32_t elementSize, int32_t growBy, ListPosition positionOrEnd);
int32_t GenericListDelete(GnrcList list, OrNull<void*> out, int32_t elementSize, ListPosition indexOrEnd);  // returns 1 if deleted
// Returns 1, or 0 with out filled with zero.
CPP_API int32_t GenericListRetrieveElt(GnrcList list, OrNull<void*> out, int32_t elementSize, int32_t index);
CPP_API void* GenericListEltPtr(GnrcList list, int32_t elementSize, int32_t index);  // valid until the list changes
int32_t GenericListSearch(GnrcList list, const void* candidate, int32_t elementSize);  // returns -1 if not found
CPP_API int32_t GenericListSearchEx(GnrcList list, const void* candidate, int32_t elementSize, ElementCompare compare);
// Inserts the element unless the list already holds it. growBy is at least 1, as for GenericListInsert.
CPP_API [[nodiscard]] MgErr GenericListSearchInsert(GnrcList list, const void* element, int32_t elementSize, int32_t growBy);
CPP_API int32_t GenericListSearchDelete(GnrcList list, const void* candidate, int32_t elementSize);  // returns 1 if deleted

// Returns kMemErr if the list is full.
[[nodiscard]] MgErr FixedGenericListInsert(FixedGenericList list, const void* element, int32_t elementSize, ListPosition positionOrEnd);
int32_t FixedGenericListDelete(FixedGenericList list, OrNull<void*> out, int32_t elementSize, ListPosition indexOrEnd);
CPP_API int32_t FixedGenericListRetrieveElt(FixedGenericList list, OrNull<void*> out, int32_t elementSize, int32_t index);
CPP_API void* FixedGenericListEltPtr(FixedGenericList list, int32_t elementSize, int32_t index);
int32_t FixedGenericListSearch(FixedGenericList list, const void* candidate, int32_t elementSize);
CPP_API int32_t FixedGenericListSearchEx(FixedGenericList list, const void* candidate, int32_t elementSize, ElementCompare compare);
CPP_API int32_t FixedGenericListSearchDelete(FixedGenericList list, const void* candidate, int32_t elementSize);

// A list of object pointers: a handle with the count, followed by the pointers. Null pointers are allowed. Create the
// list as a cleared handle of at least 4 bytes, and dispose of it as a handle. A null list stops the engine.

CPP_API [[nodiscard]] MgErr HObjListInsert(void* list, OrNull<void*> object, ListPosition positionOrEnd);
void* HObjListDelete(void* list, ListPosition indexOrEnd);                         // returns the removed pointer, or null if the list is empty
int32_t HObjListSearch(void* list, OrNull<const void*> object);                    // returns the last index, or -1 if not found
CPP_API int32_t HObjListSearchDelete(void* list, OrNull<const void*> object);  // returns 1 if removed
CPP_API int32_t HObjListBringToFront(void* list, OrNull<void*> object);        // returns 1 if moved
// Returns the address of the first entry, or null for an index outside the list.
CPP_API void* HObjListSwap(void* list, int32_t indexA, int32_t indexB);
CPP_API void HCompactObjList(void* list);  // removes the null entries
