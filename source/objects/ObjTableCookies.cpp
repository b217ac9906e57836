#include "objects/ObjTableCookies.h"
#include "core/DebugStream.h"
#include "core/threads/ThEvent.h"
#include <atomic>
#include <new>

static uint32_t AddressOf(const void* p) { return uint32_t(reinterpret_cast<uintptr_t>(p)); }
static uint32_t Width() { return 1u << gObjTableWidthLog2; }
static uint32_t Height() { return 1u << gObjTableHeightLog2; }

// Makes an object visible to readers. They walk the table without the mutex, so the object must be complete by then.
template <class T> static T* Publish(T*& place, T* made)
{
    std::atomic_ref(place).store(made, std::memory_order_release);
    return made;
}

// Makes a row of free slots. Each slot holds the address of the next one; the last holds that of slot 0.
static uint32_t* NewRow()
{
    auto* const row = new (std::nothrow) uint32_t[Width()];
    for (uint32_t i = 0; row && i < Width(); i++)
        row[i] = AddressOf(&row[(i + 1) % Width()]);
    return row;
}

static uint32_t* RowAt(uint32_t index)
{
    if (!gObjTable && !Publish(gObjTable, new (std::nothrow) uint32_t*[Height()]()))
        return nullptr;
    return gObjTable[index] ? gObjTable[index] : Publish(gObjTable[index], NewRow());
}

static void Store(uint32_t& slot, uint32_t value) { std::atomic_ref(slot).store(value, std::memory_order_release); }

// Puts the object into a free slot. From then on other threads may mark the object, and find its slot by the number.
static void TakeSlot(ObjTableObject* object)
{
    for (uint32_t i = 0; i < Height(); i++) {
        uint32_t* const row = RowAt(i);
        if (!row)
            return;
        const uint32_t slot = (row[0] - AddressOf(row)) / sizeof(uint32_t);
        if (!slot)
            continue;
        Store(row[0], row[slot]);
        object->number = i << gObjTableWidthLog2 | slot;
        ObjTableNoteNumber(object);
        return Store(row[slot], AddressOf(object));
    }
}

static void FreeCookie(const ObjTableObject* object)
{
    uint32_t* const row = gObjTable && object->number ? gObjTable[object->number >> gObjTableWidthLog2 & (Height() - 1)] : nullptr;
    if (!row)
        return;
    uint32_t& slot = row[object->number & (Width() - 1)];
    if ((std::atomic_ref(slot).load() & ~uint32_t(kObjTableFlags)) != AddressOf(object))
        return;
    std::atomic_ref(slot).fetch_or(kObjTableRemoving);
    while (std::atomic_ref(slot).load(std::memory_order_acquire) & kObjTableMarked)
        ThSleep(1);
    Store(slot, row[0]);
    Store(row[0], AddressOf(&slot));
}

void ObjTableRegister(ObjTableObject* object, bool add)
{
    if (!add)
        FreeCookie(object);
    object->number = 0;
    if (add)
        TakeSlot(object);
}
