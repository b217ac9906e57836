/*
 * Keeps the questions that panel clients have yet to answer, and ends each by its number. Add
 * stores a question in its connection's map; finishing takes it out, calls its Finish and then
 * deletes it. For a call that waits for a panel, Finish puts the waiting clump back into the run
 * queue. Cancelling only marks a question, which stays listed until it is finished or taken.
 */
#include "panels/asking/FPAsyncRef.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include "panels/serving/FPServerConnection.h"
#include "units/testset/TestSet.h"

// -- Clumps

FPSubKQAsyncRef::FPSubKQAsyncRef(const Gexon* shown, const QElement* waiting)
    : FPAsyncRef(shown), m_space(waiting->dataSpace->owner), m_index(waiting->index), m_call(DSCallCounter(waiting->dataSpace))
{
}

QElement* FPSubKQAsyncRef::Element() const { return IsLiveDataSpace(m_space) ? QEFromIdx(m_space->Header(), m_index) : nullptr; }

void FPSubKQAsyncRef::Finish()
{
    // If the call number was 7 when the question was asked and is 8 now, a later run is using the
    // element and must not be woken. A clump that is being stopped is the exception: it is queued
    // despite the new number.
    QElement* const clump = Element();
    if (!clump || clump->state != kQEBusy || (DSCallCounter(clump->dataSpace) != m_call && !clump->isBeingStopped))
        return;
    EnQRunQ(clump);
}

// Resetting the unit has already changed the number of the call.
bool FPSubKQAsyncRef::NeedReset()
{
    const QElement* const clump = Element();
    return clump && clump->isBeingStopped;
}

// -- The list

MgErr FPAsyncRefList::Add(std::unique_ptr<FPAsyncRef> ref, uint32_t* number)
{
    // The counter rises only after the insertion has succeeded, so a failure uses up no number.
    return CodeOf([&] {
        m_refs.emplace(s_last + 1, std::move(ref));
        *number = ++s_last;
    });
}

std::unique_ptr<FPAsyncRef> FPAsyncRefList::Take(uint32_t asyncRef)
{
    const auto node = m_refs.extract(asyncRef);
    return node ? std::move(node.mapped()) : nullptr;
}

void FPAsyncRefList::Finish(uint32_t asyncRef)
{
    if (const std::unique_ptr<FPAsyncRef> ref = Take(asyncRef))
        ref->Finish();
}

// Finishes the references that pass the test. The code that waited for them may add new ones meanwhile, so Finish removes each from the
// list first.
template <class Test> void FPAsyncRefList::FinishIf(Test test)
{
    for (auto next = m_refs.begin(); next != m_refs.end();) {
        const uint32_t number = next->first;
        if (test(*next->second))
            Finish(number);
        // Searches again by number, because Finish may have removed the entry that an iterator
        // points to. New questions get higher numbers, so this pass reaches them too.
        next = m_refs.upper_bound(number);
    }
}

void FPAsyncRefList::FinishAll(OrNull<const Gexon*> unit)
{
    FinishIf([=](const FPAsyncRef& ref) { return !unit || ref.unit == unit; });
}

void FPAsyncRefList::FinishThoseOfResets()
{
    FinishIf([](FPAsyncRef& ref) { return ref.NeedReset(); });
}

void FPAsyncRefList::FinishThoseOfCalls()
{
    FinishIf([](const FPAsyncRef& ref) { return dynamic_cast<const FPSubKQAsyncRef*>(&ref); });
}

bool FPAsyncRefList::Cancel(uint32_t asyncRef)
{
    const auto found = m_refs.find(asyncRef);
    if (found != m_refs.end())
        found->second->UserCancel();
    return found != m_refs.end();
}

static void Kill(uint32_t number)
{
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        if (connection->questions.Cancel(number))
            return;
}

void KillFPAsyncRef(uint32_t asyncRef)
{
    // Posted, because the lists may be used only in the main loop.
    if (PostWork<Kill>({}, asyncRef))
        DBG_REPORT(kDWarn, "An expired question to a panel client can't be deleted, because memory is short");
}
