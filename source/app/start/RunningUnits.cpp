#include "app/start/RunningUnits.h"
#include "context/ContextIterators.h"
#include "core/JQExcept.h"
#include "core/signals/Occurrence.h"
#include "diagnostics/DebugTools.h"
#include "exec/calls/Callers.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/ESystemTable.h"
#include "units/Gexon.h"

// Calls visit(const Gexon&, const DSHeader&) for each loaded unit that has a data space, also for clones.
template <class Visit> static void ForEachUnit(Visit visit)
{
    const auto look = [&](const Gexon& unit) {
        if (const DSHeader* const header = unit.m_execution.dataBlock ? unit.m_execution.dataBlock->Header() : nullptr)
            visit(unit, *header);
    };
    for (ContextListIter contexts; JQContext* const context = contexts.GetContext(); contexts.NextContext())
        for (TestSetIterator units(context); units; ++units) {
            look(**units);
            if ((*units)->m_clones)
                for (const Gexon* const clone : *(*units)->m_clones)
                    look(*clone);
        }
}

static bool Pauses(const DSHeader&, const QElement& clump) { return HasTimedWait(&clump); }

// Returns whether the clump waits for a subroutine that other units use, too, or is suspended. The stop has ended all other waits.
static bool Waits(const DSHeader&, const QElement& clump)
{
    return clump.waitedDataSpace || (clump.state >= kQESuspended && clump.state <= kQESuspendedForNotice);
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

// Returns whether one of its clumps waits for a unit that it has called.
static bool IsCalling(const DSHeader& header)
{
    bool isCalling = false;
    ForEachUnit([&](const Gexon&, const DSHeader& called) { isCalling |= called.running && GetCallerDS(&called, nullptr) == &header; });
    return isCalling;
}

static void TellOf(const Gexon& unit, const DSHeader& header)
{
    const KQExecState state = unit.m_execution.GetKQExecState();
    const bool isCalled = !HasOwnRun(state) && state != kKQSuspended;
    if (isCalled && !header.running)
        return;
    std::string busy = ClumpsThat(isCalled ? ComputesItself : Computes, "work", header);  // only these can keep the engine from ending
    if (busy.empty())
        busy = ClumpsThat(Pauses, "work", header);
    if (busy.empty())
        busy = ClumpsThat(Waits, "wait", header);
    if (busy.empty() && header.running && !IsCalling(header))
        busy = ": none of its clumps has ended the run yet";
    if (!isCalled || !busy.empty())  // of called units, only those that don't just wait for others
        TellUser(unit.FileName() + " still runs" + busy, kDPrintf);
}

void TellWhichUnitsRun()
{
    (void)CodeOf([] { ForEachUnit(TellOf); });  // without memory nothing is reported
}
