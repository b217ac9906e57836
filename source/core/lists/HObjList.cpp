#include "core/DebugStream.h"
#include "core/lists/GnrcList.h"
#include "core/memory/MemoryManager.h"
#include "core/SmallHelpers.h"
#include <algorithm>

struct HObjListRec {
    int32_t count;
    void* objects[1];
};

static uint32_t SizeFor(int32_t count) { return sizeof(int32_t) + count * sizeof(void*); }

// Returns the list; reports a null handle, and returns null for it.
static HObjListRec** ListOf(OrNull<void*> handle, const char* caller)
{
    if (!handle)
        DBG_REPORT(kDAbort, "NULL list in " << caller);
    return static_cast<HObjListRec**>(handle);
}

// Shrinks the list. If that fails, the list only keeps some unused slots.
static void ShrinkTo(HObjListRec** list, uint32_t size) { (void)DSSetHandleSize(list, size); }

MgErr HObjListInsert(void* handle, OrNull<void*> object, ListPosition positionOrEnd)
{
    HObjListRec** list = ListOf(handle, "HObjListInsert");
    if (!list)
        return kArgErr;
    uint32_t size = DSGetHandleSize(list);
    if (size < SizeFor((*list)->count + 1))
        if (MgErr err = DSSetHSzClr(list, (size + 16) & ~15u))  // room for four more
            return err;
    HObjListRec* record = *list;
    void** place = record->objects + Pin(positionOrEnd, 0, record->count);
    void** end = record->objects + record->count++;
    std::copy_backward(place, end, end + 1);
    *place = object;
    return kNoErr;
}

void* HObjListDelete(void* handle, ListPosition indexOrEnd)
{
    HObjListRec** list = ListOf(handle, "HObjListDelete");
    if (!list || (*list)->count <= 0)
        return nullptr;
    HObjListRec* record = *list;
    void** place = record->objects + Pin(indexOrEnd, 0, record->count - 1);
    void** end = record->objects + record->count;
    void* object = *place;
    std::copy(place + 1, end, place);
    end[-1] = nullptr;
    uint32_t size = DSGetHandleSize(list);
    if (size > SizeFor(record->count--) + 12)
        ShrinkTo(list, (size - 1) & ~15u);
    return object;
}

int32_t HObjListSearch(void* handle, OrNull<const void*> object)
{
    HObjListRec** list = ListOf(handle, "HObjListSearch");
    int32_t i = list ? (*list)->count - 1 : -1;
    while (i >= 0 && (*list)->objects[i] != object)
        i--;
    return i;
}

int32_t HObjListSearchDelete(void* list, OrNull<const void*> object)
{
    int32_t index = HObjListSearch(list, object);
    if (index >= 0)
        HObjListDelete(list, index);
    return index >= 0;
}

int32_t HObjListBringToFront(void* handle, OrNull<void*> object)
{
    HObjListRec** list = ListOf(handle, "HObjListBringToFront");
    if (!list)
        return 0;
    int32_t index = HObjListSearch(list, object);
    if (index < 0)
        DBG_REPORT(kDPrintf, "HObjListBringToFront: object not found!!!");
    if (index <= 0)
        return 0;
    void** objects = (*list)->objects;
    std::rotate(objects, objects + index, objects + index + 1);
    return 1;
}

void* HObjListSwap(void* handle, int32_t indexA, int32_t indexB)
{
    HObjListRec** list = ListOf(handle, "HObjListSwap");
    if (!list)
        return nullptr;
    HObjListRec* record = *list;
    if (indexA < 0 || indexB < 0 || indexA >= record->count || indexB >= record->count) {
        DBG_REPORT(kDAbort, "HObjListSwap: pos out of range");
        return nullptr;
    }
    std::swap(record->objects[indexA], record->objects[indexB]);
    return &record->objects[indexA];
}

void HCompactObjList(void* handle)
{
    HObjListRec** list = ListOf(handle, "HCompactObjList");
    if (!list)
        return;
    HObjListRec* record = *list;
    void** end = record->objects + record->count;
    void** kept = std::remove(record->objects, end, nullptr);
    std::fill(kept, end, nullptr);
    record->count = int32_t(kept - record->objects);
    uint32_t size = (SizeFor(record->count) + 15) & ~15u;
    if (DSGetHandleSize(list) > size)
        ShrinkTo(list, size);
}
