#include "host/commands/StopInTime.h"
#include "context/ContextApi.h"
#include "context/ContextIterators.h"
#include "diagnostics/DebugTools.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/DataSpace.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"
#include <algorithm>

MgErr NameWhatDoesntEnd(const JQContext* context)
{
    for (TestSetIterator unit(context); unit; ++unit)
        if ((*unit)->m_execution.DataBlock() && IsBeingReset((*unit)->m_execution.DataBlock()))
            TellUser((*unit)->m_identity.SimpleName() + " was stopped, but doesn't end: it can't be removed until it has.", kDPrintf);
    return kWrongStateErr;
}

MgErr WaitForStopped(const JQContext* context) { return HaveResetsEnded(context, kPatienceOfHostsMs) ? kNoErr : NameWhatDoesntEnd(context); }

MgErr StopInTime(const std::vector<DataSpace*>& running, const JQContext* context)
{
    const uint32_t since = LastReset();
    for (DataSpace* const each : running)
        (void)ContextResetKQ(each, 0);
    return running.empty() || HaveResetsEnded(running, since, kPatienceOfHostsMs) ? kNoErr : NameWhatDoesntEnd(context);
}

static bool IsHeldBesides(int32_t knownHolds, const Gexon* unit)
{
    return unit->m_holdCount != knownHolds || unit->m_flags3 & kKQNeverPurgeable;
}

bool IsHeld(const Gexon* unit) { return IsHeldBesides(0, unit) || KQIsCalledByRef(unit); }
bool IsHeldByOthers(const Gexon* unit)
{
    return IsHeldBesides(unit->m_flags4 & kKQOpenedToRun ? 1 : 0, unit) || (KQHasReferences(unit, nullptr) && KQIsCalledByRef(unit));
}

std::vector<DataSpace*> RunsOf(const std::vector<const Gexon*>& units)
{
    std::vector<const Gexon*> running;
    const auto add = [&](const Gexon* unit) {
        if (unit->m_execution.CanReset() && unit->m_execution.DataBlock())
            running.push_back(unit);
    };
    for (const Gexon* const unit : units) {
        if (!unit->IsClone())
            add(unit);
        if (unit->HasClones())
            std::for_each(unit->m_clones->begin(), unit->m_clones->end(), add);
    }
    std::ranges::sort(running, {}, [](const Gexon* unit) { return unit->m_testSet.place; });
    std::vector<DataSpace*> dataSpaces;
    for (const Gexon* const unit : running)
        dataSpaces.push_back(unit->m_execution.DataBlock());
    return dataSpaces;
}

MgErr StopInTime(const Gexon* unit) { return StopInTime(RunsOf({unit}), unit->GetContext()); }
bool IsStopping(const Gexon* unit) { return std::ranges::any_of(RunsOf({unit}), IsBeingReset); }
