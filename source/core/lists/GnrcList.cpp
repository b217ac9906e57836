/*
 * Keeps records of one size packed behind a 16-byte header, whose count, capacity and element size
 * steer every operation. Calls on a handle reach the plain-block code through the block that the
 * handle points to at that moment. Inserting and deleting do their real work in the
 * FixedGenericList versions; GenericListInsert only makes room first, and it is the one place
 * where a list grows. Since growing may move the block, block and element pointers taken before an
 * insertion can't be relied on after it. Deleting never shrinks the block.
 */
#include "core/lists/GnrcList.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/SmallHelpers.h"
#include <cstring>

// Functions that only read are written for plain blocks, and used for both kinds of list. `refusal` is the text reported for an
// invalid list; it names the exported function.

static uint8_t* ElementAt(FixedGenericList list, int32_t index)
{
    // An index equal to count is allowed and gives the address just behind the last element, which
    // insertion needs. The product is a 32-bit one; it fits because GenericListNew and Grow keep
    // the whole block within INT32_MAX bytes.
    return reinterpret_cast<uint8_t*>(list + 1) + index * list->elementSize;
}

// Must run before any other use of the header. A wrong element size would give a wrong stride, so
// each later address and copy would be off.
static bool Accepts(OrNull<FixedGenericList> list, int32_t elementSize, const char* refusal)
{
    if (list && list->elementSize == elementSize)
        return true;
    DBG_REPORT(kDWarnInternal, refusal);
    return false;
}

// Turns a null handle into a null block, so that Accepts refuses both in the same way. The result
// is stale once the handle is resized.
static FixedGenericList BlockOf(OrNull<GnrcList> list) { return list ? *list : nullptr; }

// Without out it only tells whether the index exists. A refused list also clears out, so the
// caller never reads leftovers.
static int32_t Retrieve(FixedGenericList list, OrNull<void*> out, int32_t elementSize, int32_t index, const char* refusal)
{
    bool found = Accepts(list, elementSize, refusal) && index >= 0 && index < list->count;
    if (out && found)
        std::memcpy(out, ElementAt(list, index), elementSize);
    else if (out)
        ClearMem(out, elementSize);
    return found;
}

static void* Pointer(FixedGenericList list, int32_t elementSize, int32_t index, const char* refusal)
{
    bool found = Accepts(list, elementSize, refusal) && index >= 0 && index < list->count;
    return found ? ElementAt(list, index) : nullptr;
}

template <class Equal>
static int32_t Search(FixedGenericList list, OrNull<const void*> candidate, int32_t elementSize, const char* refusal, Equal equal)
{
    // A null candidate is passed on as a null list, so one check and one report cover both. The
    // Equal function therefore never sees a null candidate.
    if (!Accepts(candidate ? list : nullptr, elementSize, refusal))
        return -1;
    // An empty list starts at -1, which is already the answer for "not found". With duplicates the
    // highest index wins.
    int32_t i = list->count - 1;
    while (i >= 0 && !equal(ElementAt(list, i)))
        i--;
    return i;
}

// Compares raw bytes, so padding inside a record counts too: two records with equal fields but
// different padding don't match.
static int32_t SearchEqual(FixedGenericList list, const void* candidate, int32_t elementSize, const char* refusal)
{
    return Search(list, candidate, elementSize, refusal,
                  [=](const void* element) { return std::memcmp(element, candidate, elementSize) == 0; });
}

// Here elementSize only validates the list. The candidate goes to compare untouched, always as the
// second argument, so it may be a bare key instead of a whole record.
static int32_t SearchCompared(FixedGenericList list, const void* candidate, int32_t elementSize, ElementCompare compare,
                              const char* refusal)
{
    return Search(list, candidate, elementSize, refusal,
                  [=](const void* element) { return compare(element, candidate) == 0; });
}

GnrcList GenericListNew(int32_t capacity, int32_t elementSize)
{
    // Computed in 64 bits because 65536 elements of 65536 bytes would wrap to 0 in 32 bits and
    // pass the size test.
    int64_t size = sizeof(GnrcListRec) + int64_t(capacity) * elementSize;
    if (capacity < 0 || elementSize < 0 || size > INT32_MAX)
        return nullptr;
    // The count is not set below; a new list is empty only because the handle is created cleared.
    auto list = reinterpret_cast<GnrcList>(DSNewHClr(uint32_t(size)));
    if (list) {
        (*list)->capacity = capacity;
        (*list)->elementSize = elementSize;
    }
    return list;
}

MgErr GenericListDispose(OrNull<GnrcList> list) { return DSDisposeHandle(list); }

int32_t GenericListNElts(OrNull<GnrcList> list, int32_t elementSize)
{
    // Unlike the other calls, a null list or a wrong element size gives 0 here without a report.
    return list && (*list)->elementSize == elementSize ? (*list)->count : 0;
}

// Returns the offset of an element that lies in the list itself, and moves with it; -1 if it lies elsewhere.
static int32_t OffsetInList(FixedGenericList list, const void* element)
{
    // An element in front of the block wraps to a huge unsigned offset, so the single comparison
    // below rejects both sides.
    uintptr_t offset = uintptr_t(element) - uintptr_t(list);
    return offset < uintptr_t(ElementAt(list, list->count)) - uintptr_t(list) ? int32_t(offset) : -1;
}

static MgErr Grow(GnrcList list, int32_t growBy)
{
    int64_t elements = int64_t((*list)->count) + growBy;
    // Rounds the block up to a multiple of 8: 5 elements of 4 bytes plus the header are 36 bytes,
    // which become 40. The spare bytes don't count as capacity.
    int64_t size = (elements * (*list)->elementSize + sizeof(GnrcListRec) + 7) & ~int64_t(7);
    if (growBy < 0 || size > INT32_MAX)
        return kMemErr;
    // The capacity is raised only after this succeeds, so a failure leaves the list as it was.
    if (MgErr err = DSSetHSzClr(list, uint32_t(size)))
        return err;
    (*list)->capacity += growBy;
    return kNoErr;
}

MgErr GenericListInsert(GnrcList list, const void* element, int32_t elementSize, int32_t growBy, ListPosition positionOrEnd)
{
    if (!Accepts(BlockOf(list), elementSize, "NULL or bogus GnrcList in GenericListInsert()"))
        return kArgErr;
    if ((*list)->count > (*list)->capacity) {
        DBG_REPORT(kDWarnInternal, "Bad GnrcList nElts in GenericListInsert()");
        return kArgErr;
    }
    if ((*list)->count == (*list)->capacity) {
        // Taken before Grow, because afterwards the old address may no longer belong to the list.
        const int32_t own = OffsetInList(*list, element);
        if (MgErr err = Grow(list, growBy))
            return err;
        if (own >= 0)
            element = reinterpret_cast<uint8_t*>(*list) + own;
    }
    // If growBy was 0 the list is still full, and this call returns kMemErr.
    return FixedGenericListInsert(*list, element, elementSize, positionOrEnd);
}

MgErr FixedGenericListInsert(FixedGenericList list, const void* element, int32_t elementSize, ListPosition positionOrEnd)
{
    if (!Accepts(list, elementSize, "NULL or bogus FixedGenericList in FixedGenericListInsert()"))
        return kArgErr;
    if (list->count > list->capacity) {
        DBG_REPORT(kDWarnInternal, "Bad FixedGenericList nElt in FixedGenericListInsert()");
        return kArgErr;
    }
    if (list->count == list->capacity)
        return kMemErr;
    // With 3 elements, position 0x7FFFFFFF becomes 3, which appends, and -5 becomes 0.
    uint8_t* place = ElementAt(list, Pin(positionOrEnd, 0, list->count));
    // Tells whether the element to copy is about to be shifted itself. With 4-byte elements,
    // inserting element 2 (offset 24) at position 1 (offset 20) moves it to offset 28, so the copy
    // below must read one element further on. The -1 for an outside element is below any place.
    const bool movesToo = OffsetInList(list, element) >= place - reinterpret_cast<uint8_t*>(list);
    std::memmove(place + elementSize, place, ElementAt(list, list->count) - place);
    std::memcpy(place, static_cast<const uint8_t*>(element) + (movesToo ? elementSize : 0), elementSize);
    list->count++;
    return kNoErr;
}

int32_t GenericListDelete(GnrcList list, OrNull<void*> out, int32_t elementSize, ListPosition indexOrEnd)
{
    // A refusal leaves out untouched, whereas deleting from an empty list clears it.
    if (!Accepts(BlockOf(list), elementSize, "NULL or bogus GnrcList in GenericListDelete()"))
        return 0;
    return FixedGenericListDelete(*list, out, elementSize, indexOrEnd);
}

int32_t FixedGenericListDelete(FixedGenericList list, OrNull<void*> out, int32_t elementSize, ListPosition indexOrEnd)
{
    if (!Accepts(list, elementSize, "NULL or bogus FixedGenericList in FixedGenericListDelete()"))
        return 0;
    if (list->count <= 0) {
        if (list->count < 0)
            DBG_REPORT(kDWarnInternal, "Bad FixedGenericList nElt FixedGenericListDelete()");
        if (out)
            ClearMem(out, elementSize);
        return 0;
    }
    // The upper limit is count - 1, not count as for insertion, so the end position deletes the
    // last element.
    uint8_t* place = ElementAt(list, Pin(indexOrEnd, 0, list->count - 1));
    uint8_t* last = ElementAt(list, list->count - 1);
    if (out)
        std::memcpy(out, place, elementSize);
    // With 4 elements of 8 bytes and index 1, last - place is 16: the two elements behind the gap
    // move down.
    std::memmove(place, place + elementSize, last - place);
    // Keeps the rule that unused elements are zero; the move left a second copy of the last
    // element here.
    ClearMem(last, elementSize);
    list->count--;
    return 1;
}

int32_t GenericListRetrieveElt(GnrcList list, OrNull<void*> out, int32_t elementSize, int32_t index)
{
    return Retrieve(BlockOf(list), out, elementSize, index, "NULL or bogus GnrcList in GenericListRetrieveElt()");
}

int32_t FixedGenericListRetrieveElt(FixedGenericList list, OrNull<void*> out, int32_t elementSize, int32_t index)
{
    return Retrieve(list, out, elementSize, index, "NULL or bogus FixedGenericList in FixedGenericListRetrieveElt()");
}

void* GenericListEltPtr(GnrcList list, int32_t elementSize, int32_t index)
{
    return Pointer(BlockOf(list), elementSize, index, "NULL or bogus GnrcList in GenericListEltPtr()");
}

void* FixedGenericListEltPtr(FixedGenericList list, int32_t elementSize, int32_t index)
{
    return Pointer(list, elementSize, index, "NULL or bogus FixedGenericList in FixedGenericListEltPtr()");
}

int32_t GenericListSearch(GnrcList list, const void* candidate, int32_t elementSize)
{
    return SearchEqual(BlockOf(list), candidate, elementSize, "NULL or bogus GnrcList or ep in GenericListSearch()");
}

int32_t FixedGenericListSearch(FixedGenericList list, const void* candidate, int32_t elementSize)
{
    return SearchEqual(list, candidate, elementSize, "NULL or Bogus FixedGenericList or ep in FixedGenericListSearch()");
}

int32_t GenericListSearchEx(GnrcList list, const void* candidate, int32_t elementSize, ElementCompare compare)
{
    return SearchCompared(BlockOf(list), candidate, elementSize, compare,
                          "NULL or Bogus GnrcList or candidate in GenericListSearchEx()");
}

int32_t FixedGenericListSearchEx(FixedGenericList list, const void* candidate, int32_t elementSize, ElementCompare compare)
{
    return SearchCompared(list, candidate, elementSize, compare,
                          "NULL or Bogus FixedGenericList or candidate in FixedGenericListSearchEx()");
}

MgErr GenericListSearchInsert(GnrcList list, const void* element, int32_t elementSize, int32_t growBy)
{
    // A refused list also gives -1 here, and the insertion then refuses it again and returns
    // kArgErr.
    if (GenericListSearch(list, element, elementSize) >= 0)
        return kNoErr;
    return GenericListInsert(list, element, elementSize, growBy, INT32_MAX);
}

int32_t GenericListSearchDelete(GnrcList list, const void* candidate, int32_t elementSize)
{
    if (!list) {
        DBG_REPORT(kDWarnInternal, "NULL GnrcList in GenericListSearchDelete()");
        return 0;
    }
    int32_t index = GenericListSearch(list, candidate, elementSize);
    // Removes one match only, the last: deleting 5 from 5, 7, 5 leaves 5, 7.
    return index < 0 ? 0 : GenericListDelete(list, nullptr, elementSize, index);
}

int32_t FixedGenericListSearchDelete(FixedGenericList list, const void* candidate, int32_t elementSize)
{
    int32_t index = FixedGenericListSearch(list, candidate, elementSize);
    return index < 0 ? 0 : FixedGenericListDelete(list, nullptr, elementSize, index);
}
