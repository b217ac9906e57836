#include "app/start/RunningUnits.h"
#include "context/ContextIterators.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "exec/calls/Callers.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/ESystemTable.h"
#include "units/Gexon.h"

// Returns whether the clump waits for something that a stop would have to end, or for a subroutine that other
// units use too.
static bool Waits(const DSHeader& header, const QElement& clump)
{
    const ElementCleanup* const cleanups = __atomic_load_n(&header.elementCleanups, __ATOMIC_ACQUIRE);
    return (cleanups && cleanups[clump.index - 1].proc) || clump.waitedDataSpace || (clump.state >= kQESuspended && clump.state <= kQESuspendedForNotice);
}

// Returns whether a thread runs the clump itself, or will do so at once.
static bool ComputesItself(const DSHeader&, const QElement& clump)
{
    bool isRunning = __atomic_load_n(&clump.isDue, __ATOMIC_RELAXED) == kDueToRun;
    ForEachEContext([&](const EContext* runner) { isRunning |= runner->running == &clump; });
    return isRunning;
}

// The same, also for a unit that the clump has called.
static bool Computes(const DSHeader& header, const QElement& clump)
{
    bool isRunning = ComputesItself(header, clump);
    ForEachEContext([&](const EContext* runner) {
        const QElement* running = runner->running;
        while (running && running != &clump)
            running = GetCallingElement(running->dataSpace);
        isRunning |= running != nullptr;
    });
    return isRunning;
}

// Returns for example ": its clumps 1, 2 wait", or an empty text if that is true of none. Clumps are numbered from 1, as in the unit's
// description.
static std::string ClumpsThat(bool (*areMeant)(const DSHeader& header, const QElement& clump), const std::string& verb, const DSHeader& header)
{
    std::string numbers;
    int32_t count = 0;
    for (uint32_t i = 0; i < header.clumpCount; i++)
        if (areMeant(header, header.clumps[i]))
            numbers += (count++ ? ", " : "") + std::to_string(i + 1);
    return count > 1 ? ": its clumps " + numbers + " " + verb : count ? ": its clump " + numbers + " " + verb + "s" : "";
}

static void TellOf(const Gexon& unit)
{
    const DSHeader* const header = unit.m_execution.dataBlock ? unit.m_execution.dataBlock->Header() : nullptr;
    const KQExecState state = unit.m_execution.GetKQExecState();
    const bool isCalled = !HasOwnRun(state) && state != kKQSuspended;
    if (!header || (isCalled && !header->running))
        return;
    const std::string computing = ClumpsThat(isCalled ? ComputesItself : Computes, "compute", *header);  // only these can keep the engine from ending
    std::string busy = computing.empty() ? ClumpsThat(Waits, "wait", *header) : computing;
    if (computing.empty() && !busy.empty())
        busy += ", or ended by 0 in place of RunIsDone()";  // after a wait that looks the same
    if (!isCalled || !busy.empty())  // of called units, only those that don't just wait for others
        TellUser(unit.FileName() + " still runs" + busy, kDPrintf);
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
