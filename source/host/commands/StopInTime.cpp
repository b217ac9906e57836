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

constexpr uint32_t kPatienceMs = 30'000;

static MgErr NameWhatDoesntEnd(const JQContext* context)
{
    for (TestSetIterator unit(context); unit; ++unit)
        if ((*unit)->m_execution.DataBlock() && IsBeingReset((*unit)->m_execution.DataBlock()))
            TellUser((*unit)->m_identity.SimpleName() + " was stopped, but doesn't end: it can't be removed until it has.", kDPrintf);
    return kWrongStateErr;
}

MgErr WaitForStopped(const JQContext* context) { return HaveResetsEnded(context, kPatienceMs) ? kNoErr : NameWhatDoesntEnd(context); }

MgErr StopInTime(const std::vector<DataSpace*>& running, const JQContext* context)
{
    const uint32_t since = LastReset();
    for (DataSpace* const each : running)
        (void)ContextResetKQ(each, 0);
    return running.empty() || HaveResetsEnded(running, since, kPatienceMs) ? kNoErr : NameWhatDoesntEnd(context);
}

bool IsHeld(const Gexon* unit) { return !KQHoldCountIsZero(unit) || unit->m_flags3 & kKQNeverPurgeable || KQIsCalledByRef(unit); }

// Its own, and those of its clones.
static std::vector<DataSpace*> RunsOf(const Gexon* unit)
{
    std::vector<DataSpace*> running;
    for (TestSetIterator each(unit->GetContext()); each; ++each)
        if ((*each)->GetOriginal() == unit && (*each)->m_execution.CanReset() && (*each)->m_execution.DataBlock())
            running.push_back((*each)->m_execution.DataBlock());
    return running;
}

MgErr StopInTime(const Gexon* unit) { return StopInTime(RunsOf(unit), unit->GetContext()); }
bool IsStopping(const Gexon* unit) { return std::ranges::any_of(RunsOf(unit), IsBeingReset); }
