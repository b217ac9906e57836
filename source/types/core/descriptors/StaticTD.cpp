#include "types/core/descriptors/StaticTD.h"
#include "core/threads/ThMutex.h"
#include <utility>

static ThMutex gRegisterMutex;
static StaticTDHolder* gGlobalTypeListHead;
int32_t gGlobalEntriesUsed;

const TDR& RegisterStaticTD(StaticTDHolder* holderToKeep, const TDImpPtr& tdOrNone)
{
    const ThMutexHolder lock(gRegisterMutex);
    if (holderToKeep->filled)
        return holderToKeep->Get();
    if (!tdOrNone)
        return GNullTD();
    new (holderToKeep->place) TDR(tdOrNone);
    holderToKeep->next = std::exchange(gGlobalTypeListHead, holderToKeep);
    gGlobalEntriesUsed++;
    holderToKeep->filled.store(true, std::memory_order_release);
    return holderToKeep->Get();
}

void ReleaseStaticTDs()
{
    while (gGlobalTypeListHead) {
        StaticTDHolder* holder = std::exchange(gGlobalTypeListHead, gGlobalTypeListHead->next);
        holder->next = nullptr;
        holder->filled = false;
        holder->Get().~TDR();
    }
}

MgErr InitStaticTDRegistry() { return ThMutexCreate(&gRegisterMutex, "RegisterMutex"); }

void UninitStaticTDRegistry()
{
    ReleaseStaticTDs();
    ThMutexDestroy(std::exchange(gRegisterMutex, nullptr));
}

static constinit const TDR gNull;  // not a static local of the function: that would need a guard
const TDR& GNullTD() { return gNull; }
