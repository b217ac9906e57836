#include "app/start/RunningUnits.h"
#include "context/ContextIterators.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "exec/dataspace/DataSpace.h"
#include "units/Gexon.h"

// Returns whether the clump waits for something that a stop would have to end, or for a subroutine that other
// units use too.
static bool Waits(const DSHeader& header, const QElement& clump)
{
    const ElementCleanup* const cleanups = __atomic_load_n(&header.elementCleanups, __ATOMIC_ACQUIRE);
    return (cleanups && cleanups[clump.index - 1].proc) || clump.waitedDataSpace || (clump.state >= kQESuspended && clump.state <= kQESuspendedForNotice);
}

static void TellOf(const Gexon& unit)
{
    const DSHeader* const header = unit.m_execution.dataBlock ? unit.m_execution.dataBlock->Header() : nullptr;
    const KQExecState state = unit.m_execution.GetKQExecState();
    if (!header || (!HasOwnRun(state) && state != kKQSuspended))
        return;
    std::string waiting;
    int32_t count = 0;
    for (uint32_t i = 0; i < header->clumpCount; i++)  // numbered from 1, as in the unit's description
        if (Waits(*header, header->clumps[i]))
            waiting += (count++ ? ", " : "") + std::to_string(i + 1);
    const std::string clumps = count ? (count > 1 ? ": its clumps " : ": its clump ") + waiting + (count > 1 ? " wait" : " waits") : "";
    TellUser(unit.m_identity.FileName() + " still runs" + clumps, kDPrintf);
}

void TellWhichUnitsRun()
{
    (void)CodeOf([] {  // without memory nothing is reported
        for (ContextListIter contexts; JQContext* const context = contexts.GetContext(); contexts.NextContext())
            for (TestSetIterator units(context); units; ++units) {
                TellOf(**units);
                if ((*units)->m_clones)
                    for (const Gexon* const clone : *(*units)->m_clones)
                        TellOf(*clone);
            }
    });
}
