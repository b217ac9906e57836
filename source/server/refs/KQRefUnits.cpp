#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "server/refs/CallGate.h"
#include "server/refs/KQRef.h"
#include "server/refs/Opening.h"
#include "units/Gexon.h"

bool KQHasReferences(const Gexon* unit, OrNull<int32_t*> out)
{
    int32_t count = 0;
    {
        const ThMutexHolder holder(gKQRefMutex);
        count = unit->m_clientRefs.list ? unit->m_clientRefs.list->Count() - unit->m_clientRefs.uncounted : 0;
    }
    if (count < 0)
        DBG_REPORT(kDWarn, "KQHasReferences : kq refs count decremented too much!!");
    if (out)
        *out = count;
    return count > 0;
}

// The first reference of the unit's list for which the test is true. It may change the record, under the lock.
template <class Test> static KQRef* FindRef(const Gexon* unit, Test test)
{
    const ThMutexHolder holder(gKQRefMutex);
    if (unit->m_clientRefs.list)
        for (const uint32_t ref : *unit->m_clientRefs.list) {
            KQRef* record = nullptr;
            if (ref && !gKQRefJar.GetCookieInfo(ref, &record) && test(*record))
                return record;
        }
    return nullptr;
}

bool KQHasRefsInXReservation(const Gexon* unit, KQRefReservation state)
{
    return FindRef(unit, [&](const KQRef& ref) { return ref.selfRef != unit->m_clientRefs.own && ref.reservation == uint32_t(state); });
}

KQRef* DSHasKQRef(OrNull<DataSpace*> dataSpace)
{
    const Gexon* const unit = dataSpace && dataSpace->Header()->unit ? dataSpace->Header()->unit->GetOriginal() : nullptr;
    if (!unit || !unit->IsReentrant() || dataSpace == unit->m_execution.dataBlock)
        return nullptr;
    return FindRef(unit, [&](const KQRef& ref) { return KQRefEffectiveDS(&ref, false) == dataSpace; });
}

int32_t UpdateKQRefsTargetDS(Gexon* unit, DataSpace* old)
{
    DataSpace* const own = unit->m_execution.dataBlock;
    int32_t changed = 0;
    FindRef(unit, [&](KQRef& ref) {
        if (ref.targetDS == old) {
            const PausedCalls calls(ref);
            ref.targetDS = own == old ? nullptr : own;
            changed++;
        }
        return false;
    });
    return changed;
}

void ForgetDSInKQRefList(DataSpace* dataSpace)
{
    if (Gexon* const unit = dataSpace->Header()->unit)
        FindRef(unit->GetOriginal(), [&](KQRef& ref) {
            if (ref.dataSpaceOverride == dataSpace)
                ref.dataSpaceOverride = nullptr;
            return false;
        });
}

// -- Runs that were started through a reference

static KQExecutionInterface* TargetState(const KQRef* ref)
{
    const DataSpace* const dataSpace = KQRefEffectiveDS(ref, false);
    Gexon* const unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    return unit ? &unit->m_execution : nullptr;
}

static void ChangeFlags(KQRef* ref, KqroFlags set, KqroFlags clear)
{
    const ThMutexHolder holder(gKQRefMutex);
    ref->kqroFlags = (ref->kqroFlags & ~clear) | set;
}

void KqroDoRunCommand(OrNull<KQRef*> ref)
{
    if (!ref)
        return;
    ChangeFlags(ref, kKqroRunning, kKqroPlain);
    if (KQExecutionInterface* const state = TargetState(ref))
        state->SetKQExecState(state->GetKQExecState() | kKQActive, true);
}

void KqroKQBecomeIdle(OrNull<KQRef*> ref)
{
    if (!ref)
        return;
    ChangeFlags(ref, kKqroPlain, kKqroRunning);
    if (KQExecutionInterface* const state = TargetState(ref))
        state->SetKQExecState(state->GetKQExecState() & ~kKQActive, true);
    GoOnWithRelease(ref->selfRef);
}
