#include "units/clones/ClonePool.h"
#include "components/PostWork.h"
#include "config/Settings.h"
#include "core/JQExcept.h"
#include "exec/calls/Callers.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IKQReservation.h"
#include "exec/systems/EContext.h"
#include "units/clones/KQClones.h"
#include "units/graph/DSLinkObj.h"
#include "units/KQReservation.h"
#include <algorithm>

// Returns the name that stands for all callers of a pooled clone.
static LinkIdentity PoolIdentity(const Gexon* unit)
{
    return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("pool"), unit->GetContext(), nullptr);
}

MgErr ClonePool::Expand(int32_t count)
{
    return CodeOf([&] {
        const LinkIdentity pool = PoolIdentity(m_unit);
        for (int32_t i = 0; i < count; i++) {
            m_clones.reserve(m_clones.size() + 1);
            Gexon* const clone = NewCloneKQ(m_unit, pool, 0, int32_t(m_clones.size()) + 1, nullptr, false);
            OrThrow(clone ? kNoErr : kMemErr);
            DataSpace* const dataSpace = clone->m_execution.dataBlock;
            dataSpace->Header()->clonePool = this;
            m_unit->m_execution.ShareSystemWith(dataSpace->Header());
            m_clones.push_back(dataSpace);  // first: the pool may grow again while this clone gets ready, and would give its number to another
            if (m_unit->m_execution.dataBlock->Header()->reservationCount)
                Component<IKQReservation>::Get().ReserveUnreserveDSNewPooledClone(dataSpace, true);
            OrThrow(AddElt(dataSpace) ? kNoErr : kMemErr);
        }
    });
}

// -- Growing when a call finds no free clone

// Adds clones for waiting callers. Returns whether each of them gets one. While a clone is being reserved, this may be called again
// and serve them all.
bool ClonePool::ExpandForWaiters()
{
    for (int32_t missing = NumWaiters(); missing > 0 && NumWaiters(); missing--)
        if (Expand(1)) {
            m_refusals += std::min(missing, NumWaiters());
            return false;
        }
    return true;
}

void ClonePool::PostedExpand(Gexon* unit)
{
    ClonePool* const pool = unit->m_clonePool;
    if (pool && !pool->ExpandForWaiters())
        pool->WakeWaiters();  // some of the waiting callers have to give up
}

static bool IsTooDeep(OrNull<const EContext*> runner)
{
    constexpr int32_t kDeep = 15001;
    if (NumberOfUnits() < kDeep)  // each level of a recursion has a unit of its own
        return false;
    const DSHeader* header = runner && runner->running ? runner->running->dataSpace : nullptr;
    for (int32_t depth = 0; header && depth <= kDeep; depth++)
        header = GetCallerDS(header, nullptr);
    if (!header)
        return false;
    return !ReadSetting("AllowDeepRecursion");
}

static bool TakeOne(std::atomic<int32_t>* count)
{
    int32_t left = *count;
    while (left > 0 && !count->compare_exchange_weak(left, left - 1)) {
    }
    return left > 0;
}

// A new clone may take long to get ready, and a program that was stopped doesn't need it any more.
bool ClonePool::IsGivenUp()
{
    const QElement* const caller = GetCurrentQElement();
    return caller && caller->isBeingStopped == 1;
}

int32_t ClonePool::CacheExhausted()
{
    const EContext* const runner = GetCurrentECTX();
    if (IsGivenUp() || TakeOne(&m_refusals) || IsTooDeep(runner))
        return 0;
    if (runner && !runner->OnUISystem())
        return PostWork<PostedExpand>({.unique = true}, m_unit) == kNoErr;
    (void)ExpandForWaiters();
    return !TakeOne(&m_refusals);
}

// -- The clones

void ClonePool::DisposePooledClones()
{
    PurgeWork<PostedExpand>(m_unit);
    const LinkIdentity pool = PoolIdentity(m_unit);
    int32_t node = 0;
    for (DataSpace* dataSpace : std::exchange(m_clones, {})) {
        Gexon* const clone = dataSpace->Header()->unit;
        dataSpace->Header()->clonePool = nullptr;
        UnpatchCloneName(m_unit, clone->m_clone.number, pool, 0, ++node, nullptr, true);
        DisposeParallelDS(dataSpace, nullptr);
    }
}

void ClonePool::PropagatePriority()
{
    for (DataSpace* dataSpace : m_clones)
        m_unit->m_execution.ShareSystemWith(dataSpace->Header());
}

void DisposeClonePool(Gexon* unit)
{
    ClonePool* const pool = std::exchange(unit->m_clonePool, nullptr);
    if (!pool)
        return;
    if (DataSpace* const dataSpace = unit->m_execution.dataBlock)
        dataSpace->Header()->clonePool = nullptr;
    pool->DisposePooledClones();
    delete pool;
}
