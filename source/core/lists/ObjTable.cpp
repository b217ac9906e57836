#include "core/lists/ObjTable.h"
#include <atomic>

uint32_t** gObjTable;
int32_t gObjTableHeightLog2 = 10;
int32_t gObjTableWidthLog2 = 10;
int32_t gUseObjMgrCookieHack = 1;

// For each group of addresses, the number of the object that was noted last. An object whose entry was overwritten can't be
// marked; its users take the mutex instead.
static std::atomic<uint32_t> gNumbers[4096];

static std::atomic<uint32_t>& NumberOf(uint32_t address) { return gNumbers[address * 0x9E3779B1u >> 20]; }

static uint32_t AddressOf(const void* object) { return uint32_t(reinterpret_cast<uintptr_t>(object)); }

// Reads a pointer of the table. What it points to was written before the pointer, so no acquiring load is needed, which would be slower.
template <class T> static T Load(T& word) { return std::atomic_ref<T>(word).load(std::memory_order_relaxed); }

static uint32_t* RowOf(uint32_t number)
{
    uint32_t** table = Load(gObjTable);
    return table ? Load(table[number >> gObjTableWidthLog2 & ((1u << gObjTableHeightLog2) - 1)]) : nullptr;
}

static uint32_t ColumnOf(uint32_t number) { return number & ((1u << gObjTableWidthLog2) - 1); }

void ObjTableNoteNumber(const ObjTableObject* object) { NumberOf(AddressOf(object)) = object->number; }

int32_t ObjTableTryMark(const void* refnum)
{
    uint32_t address = AddressOf(refnum);
    uint32_t number = NumberOf(address).load(std::memory_order_relaxed);
    uint32_t* row = RowOf(number);
    // An address within the row is a link between free slots, not an object.
    bool isLink = address - AddressOf(row) < sizeof(uint32_t) << gObjTableWidthLog2;
    if (!row || isLink || ColumnOf(number) == 0 || address == 0 || address & kObjTableFlags)
        return 0;
    if (!std::atomic_ref(row[ColumnOf(number)]).compare_exchange_strong(address, address | kObjTableMarked, std::memory_order_relaxed))
        return 0;
    std::atomic_thread_fence(std::memory_order_acquire);
    return 1;
}

void ObjTableUnmark(const ObjTableObject* object)
{
    if (uint32_t* row = RowOf(object->number))
        std::atomic_ref(row[ColumnOf(object->number)]).fetch_and(~uint32_t(kObjTableMarked), std::memory_order_release);
}
