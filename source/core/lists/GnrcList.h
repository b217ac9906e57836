// Two lists in handles, without locks: records of one size (GenericList..., with a twin of fixed capacity in a
// plain block), and object pointers (HObjList...). Misuse is reported and answered with a neutral result.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

using HObjList = void*;  // a handle with a count, then so many pointers

struct GnrcListRec {
    int32_t capacity;
    int32_t count;
    int32_t elementSize;
    int32_t reserved;
    // then the elements, unused ones zero
};
static_assert(sizeof(GnrcListRec) == 16);
using GnrcList = GnrcListRec**;
using FixedGenericList = GnrcListRec*;
using ElementCompare = int32_t (*)(const void* element, const void* candidate);  // 0: this one

// Every call names the element size that it expects, and a list of another size is refused. Positions are moved
// into the list, so 0x7FFFFFFF is the end. Searches go from the last element to the first.

OUTSIDE_API GnrcList GenericListNew(int32_t capacity, int32_t elementSize);  // null: no memory
OUTSIDE_API MgErr GenericListDispose(OrNull<GnrcList> list);
OUTSIDE_API int32_t GenericListNElts(OrNull<GnrcList> list, int32_t elementSize);
// A full list grows by growBy elements, so the new element must not lie in it. kArgErr: refused, kMemErr: no memory, or full and growBy is 0.
[[nodiscard]] MgErr GenericListInsert(GnrcList list, const void* element, int32_t elementSize, int32_t growBy, ListPosition positionOrEnd);  // growBy: so many elements more when it is full, from 1
int32_t GenericListDelete(GnrcList list, OrNull<void*> out, int32_t elementSize, ListPosition indexOrEnd);  // 1: deleted
OUTSIDE_API int32_t GenericListRetrieveElt(GnrcList list, OrNull<void*> out, int32_t elementSize, int32_t index);  // 1, or 0 and out zeroed
OUTSIDE_API void* GenericListEltPtr(GnrcList list, int32_t elementSize, int32_t index);  // valid until the list is changed
int32_t GenericListSearch(GnrcList list, const void* candidate, int32_t elementSize);  // -1: none
OUTSIDE_API int32_t GenericListSearchEx(GnrcList list, const void* candidate, int32_t elementSize, ElementCompare compare);
OUTSIDE_API [[nodiscard]] MgErr GenericListSearchInsert(GnrcList list, const void* element, int32_t elementSize, int32_t growBy);  // unless it is there. growBy: from 1, as above
OUTSIDE_API int32_t GenericListSearchDelete(GnrcList list, const void* candidate, int32_t elementSize);  // 1: deleted

[[nodiscard]] MgErr FixedGenericListInsert(FixedGenericList list, const void* element, int32_t elementSize, ListPosition positionOrEnd);  // kMemErr: full
int32_t FixedGenericListDelete(FixedGenericList list, OrNull<void*> out, int32_t elementSize, ListPosition indexOrEnd);
OUTSIDE_API int32_t FixedGenericListRetrieveElt(FixedGenericList list, OrNull<void*> out, int32_t elementSize, int32_t index);
OUTSIDE_API void* FixedGenericListEltPtr(FixedGenericList list, int32_t elementSize, int32_t index);
int32_t FixedGenericListSearch(FixedGenericList list, const void* candidate, int32_t elementSize);
OUTSIDE_API int32_t FixedGenericListSearchEx(FixedGenericList list, const void* candidate, int32_t elementSize, ElementCompare compare);
OUTSIDE_API int32_t FixedGenericListSearchDelete(FixedGenericList list, const void* candidate, int32_t elementSize);

// A list of object pointers: a handle that holds the count, then the pointers. A null pointer is a legal entry.
// A list starts as a cleared handle of at least 4 bytes, and is disposed as one. A null handle is fatal.

OUTSIDE_API [[nodiscard]] MgErr HObjListInsert(HObjList list, OrNull<void*> object, ListPosition positionOrEnd);
void* HObjListDelete(HObjList list, ListPosition indexOrEnd);  // the removed pointer; null from an empty list
int32_t HObjListSearch(HObjList list, OrNull<const void*> object);  // the last place, -1: none
OUTSIDE_API int32_t HObjListSearchDelete(HObjList list, OrNull<const void*> object);  // 1: found and removed
OUTSIDE_API int32_t HObjListBringToFront(HObjList list, OrNull<void*> object);  // 1: moved
OUTSIDE_API void* HObjListSwap(HObjList list, int32_t indexA, int32_t indexB);  // the address of the first entry; null outside the list
OUTSIDE_API void HCompactObjList(HObjList list);                        // drops the null entries
