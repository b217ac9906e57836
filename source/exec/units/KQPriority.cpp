// A unit runs with the priority of its most urgent caller, so that no caller waits for a less urgent unit. Each of
// its data spaces has a priority of its own, which never falls while the unit is loaded.
#include "components/ICallerCalleeListIter.h"
#include "context/IKQExecutionState.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ESystem.h"
#include "exec/units/KQExecutionInterface.h"
#include <algorithm>
#include <memory>

namespace {

struct DisposeIterator {
    void operator()(ICallerCalleeListIter* iterator) const { iterator->Dispose(); }
};
using UnitList = std::unique_ptr<ICallerCalleeListIter, DisposeIterator>;

template <class Visit> void ForEachDataSpace(OrNull<DataSpace*> first, Visit visit)
{
    for (; first; first = first->Header()->nextClone)
        visit(first->Header());
}

void SetLookupPriority(DSHeader* header, int32_t priority)
{
    header->lookupPriority = uint8_t(priority);
    header->systemIndex = uint32_t(ESystemIndexFor(priority, header->prefEClass));
    header->systemsOfPriority = ESystemIndexEntry(priority);
}

// Returns the priority of the unit's own data space. While the unit is being loaded, its data space doesn't have the
// requested priority yet, but its callees are there already.
int32_t PriorityOf(Gexon* unit)
{
    const DSHeader* const header = ExecUnits().GetDSHeader(unit);
    return std::max<int32_t>(ExecUnits().KQPriority(unit), header ? header->lookupPriority : 0);
}

int32_t HighestOf(Gexon* unit, int32_t priority)
{
    priority = std::max(priority, PriorityOf(unit));
    if (ExecUnits().IsCloneKQ(unit))  // the data spaces behind it in the chain are those of other clones
        return priority;
    const IKQExecutionState* const state = ExecUnits().GetKQExecutionInterface(unit);
    ForEachDataSpace(state ? state->DataBlock() : nullptr, [&](const DSHeader* header) {
        priority = std::max<int32_t>(priority, header->lookupPriority);
    });
    return priority;
}

}  // namespace

// Returns the priority that the callers ask for. Without callers *refreshInOut becomes true: the unit then passes its
// priority on even if it hasn't changed.
int32_t KQExecutionInterface::PriorityOfCallers(DSHeader* header, bool* refreshInOut) const
{
    const int32_t own = header->lookupPriority;
    if (IsFullReentrantKQ() && ExecUnits().IsCloneKQ(header->unit)) {
        Gexon* const caller = ExecUnits().MyClnCaller(header->unit);
        return caller ? PriorityOf(caller) : own;
    }
    const UnitList callers(ExecUnits().GetCallerListIter(ownerKQ, false));
    *refreshInOut = !callers || (IsFullReentrantKQ() && callers->CountKQs() == 0);
    int32_t priority = own;
    if (callers && !IsFullReentrantKQ())
        for (Gexon* caller = callers->GetKQ(); caller; caller = callers->NextKQ())
            priority = HighestOf(caller, priority);
    return priority;
}

void KQExecutionInterface::AdjustPriorityOf(DSHeader* header)
{
    bool refresh = false;
    const int32_t callers = PriorityOfCallers(header, &refresh);
    AdjustPriorityOf(header, callers, refresh);
}

void KQExecutionInterface::AdjustPriorityOf(DSHeader* header, int32_t callersPriority, bool refresh)
{
    const int32_t old = header->lookupPriority;
    header->priority = uint8_t(old);
    header->prefEClass = int8_t(m_settings.prefExecSystem);
    SetLookupPriority(header, old);
    const int32_t priority = std::max(callersPriority, old);
    if ((priority == old && !refresh) || priority == kSubroutinePriority)
        return;
    if (StartThreadsForUsedPriorities(priority))
        return;  // no thread would run it there
    SetLookupPriority(header, priority);
    ExecUnits().PropagatePriority(ownerKQ);
    AdjustCalleesOf(header->unit);
}

// Adjusts the priorities of the caller's callees. The caller is the unit itself, or one of its clones.
void KQExecutionInterface::AdjustCalleesOf(Gexon* caller)
{
    const UnitList callees(ExecUnits().GetCalleeListIter(ownerKQ, true));
    for (Gexon* callee = callees ? callees->GetKQ() : nullptr; callee; callee = callees->NextKQ())
        if (IKQExecutionState* const state = ExecUnits().GetKQExecutionInterface(callee))
            state->AdjustPriorityFor(caller);
}

void KQExecutionInterface::ShareSystemWith(DSHeader* pooledClone)
{
    const DSHeader* const own = Header();
    const bool isChanged = pooledClone->lookupPriority != own->lookupPriority;
    pooledClone->lookupPriority = own->lookupPriority;
    pooledClone->systemIndex = own->systemIndex;
    pooledClone->systemsOfPriority = own->systemsOfPriority;
    if (isChanged)
        AdjustCalleesOf(pooledClone->unit);  // some callees have clones for this unit alone
}

// Returns whether the data space belongs to a clone in a pool. Such clones follow their unit's priority.
static bool IsPooled(const DSHeader* header) { return header->clonePool && ExecUnits().IsCloneKQ(header->unit); }

// Adjusts the priority for one new caller. The other callers' priorities stay as they are and aren't read again, so
// this takes the same time however many there are.
void KQExecutionInterface::AdjustPriorityFor(Gexon* caller)
{
    if (!IsRunnableKQType(kqType) || !dataBlock)
        return;
    DSHeader* const own = Header();
    if (!IsFullReentrantKQ()) {
        const auto adjust = [=, this](DSHeader* header) { AdjustPriorityOf(header, HighestOf(caller, header->lookupPriority), false); };
        const int32_t before = own->lookupPriority;
        adjust(own);
        if (!IsReentrantKQ() || own->lookupPriority != before)  // otherwise its clones have that priority, too
            ForEachDataSpace(own->nextClone, [=](DSHeader* header) { IsPooled(header) ? void() : adjust(header); });
        return;
    }
    AdjustPriorityOf(own);
    for (Gexon* clone = ExecUnits().FirstCalledClone(caller); clone; clone = ExecUnits().NextCalledClone(clone))
        if (ExecUnits().RealKQ(clone) == ownerKQ)
            AdjustPriorityOf(ExecUnits().GetDSHeader(clone));
}

void KQExecutionInterface::AdjustPriority()
{
    if (!IsRunnableKQType(kqType))
        return;
    ForEachDataSpace(dataBlock, [this](DSHeader* header) {
        if (!IsPooled(header))
            AdjustPriorityOf(header);
    });
}

void KQExecutionInterface::AdjustPriorityOfNew(Gexon* clone)
{
    DSHeader* const header = ExecUnits().GetDSHeader(clone);
    // The unit has the highest priority of all its callers.
    const int32_t least = IsFullReentrantKQ() ? header->lookupPriority : Header()->lookupPriority;
    AdjustPriorityOf(header, std::max(PriorityOf(ExecUnits().MyClnCaller(clone)), least), false);
}
