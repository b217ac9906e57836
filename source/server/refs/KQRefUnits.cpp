#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "server/refs/CallGate.h"
#include "server/refs/KQRef.h"
#include "server/refs/Opening.h"
#include "units/Gexon.h"
#include <algorithm>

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

bool KQHasRefsInXReservation(const Gexon* unit, KQRefReservation state)
{
    const ThMutexHolder holder(gKQRefMutex);
    return unit->m_clientRefs.list && std::ranges::any_of(*unit->m_clientRefs.list, [&](uint32_t ref) {
        KQRef* record = nullptr;
        return ref && ref != unit->m_clientRefs.own && !gKQRefJar.GetCookieInfo(ref, &record) && record->reservation == uint32_t(state);
    });
}

KQRef* DSHasKQRef(OrNull<DataSpace*> dataSpace)
{
    const Gexon* const unit = dataSpace && dataSpace->Header()->unit ? dataSpace->Header()->unit->GetOriginal() : nullptr;
    if (!unit || !unit->IsReentrant() || dataSpace == unit->m_execution.dataBlock)
        return nullptr;
    const auto runsIt = [&](const KQRef& ref) { return ref.targetKQ == unit && KQRefEffectiveDS(&ref, false) == dataSpace; };
    KQRef* const ref = RefSpace::Find(dataSpace, runsIt);
    return ref ? ref : RefSpace::Find(unit, runsIt);
}

int32_t UpdateKQRefsTargetDS(Gexon* unit, DataSpace* old)
{
    const ThMutexHolder holder(gKQRefMutex);
    DataSpace* const own = unit->m_execution.dataBlock;
    int32_t changed = 0;
    while (KQRef* const ref = RefSpace::Find(old, [=](const KQRef& each) { return each.targetKQ == unit && each.targetDS == old; })) {
        const PausedCalls calls(*ref);
        ref->targetDS = own == old ? nullptr : own;
        changed++;
    }
    return changed;
}

void ForgetDSInKQRefList(DataSpace* dataSpace)
{
    const ThMutexHolder holder(gKQRefMutex);
    while (KQRef* const ref = RefSpace::Find(dataSpace, [=](const KQRef& each) { return each.dataSpaceOverride == dataSpace; }))
        ref->dataSpaceOverride = nullptr;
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
