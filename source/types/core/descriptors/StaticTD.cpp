#include "types/core/descriptors/StaticTD.h"
#include "core/threads/ThMutex.h"
#include <utility>

static ThMutex gRegisterMutex;
static StaticTDHolder* gGlobalTypeListHead;
int32_t gGlobalEntriesUsed;

const TDR& RegisterStaticTD(StaticTDHolder* holder, const TDImpPtr& tdOrNone)
{
    const ThMutexHolder lock(gRegisterMutex);
    if (holder->filled)
        return holder->Get();
    if (!tdOrNone)
        return GNullTD();
    new (holder->place) TDR(tdOrNone);
    holder->next = std::exchange(gGlobalTypeListHead, holder);
    gGlobalEntriesUsed++;
    holder->filled.store(true, std::memory_order_release);
    return holder->Get();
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

static constinit const TDR gNull;  // within the function it would have a guard
const TDR& GNullTD() { return gNull; }
