// Putting elements into the units, taking them out, and waiting for either.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Atomic.h"
#include "core/times/Clock.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ExecObserver.h"
#include "services/queues/MechFactory.h"

// -- Waiting

static MgErr Stomped(MgErr err)
{
    DBG_REPORT(kDWarn, "Occurrence or Occurrence Handler has been stomped");
    return err;
}

MgErr SuspendUntilRelaunch(bool mustSuspend, OrNull<QElement*> clump, uint32_t occurrence, uint32_t handler, int32_t timeoutMs)
{
    if (!mustSuspend)
        return kCompletedErr;
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, clump);
    const QElement* const stopped = clump ? &StoppedFor(*clump) : nullptr;
    if (const MgErr err = OnOccurrence(handler, 1))
        return Stomped(err);
    MgErr err = kNoErr;
    if (stopped && __atomic_load_n(&stopped->isBeingStopped, __ATOMIC_SEQ_CST))
        err = FireOccurHdlr(handler);
    else if (timeoutMs >= 0)
        err = OccurAtTime(occurrence, MilliSecs() + uint32_t(timeoutMs));
    return err ? Stomped(err) : kNoErr;
}

MgErr WaitIn(std::span<SynchRec* const> lists, const MechCall& call)
{
    RelaunchData* const record = call.record;
    if (!record->handler || !IsOccurrence(record->occurrence))
        return kMemErr;  // there was no memory for the occurrence when the record was made
    record->mustSuspend = 1;
    MgErr err = CodeOf([&] {
        for (SynchRec* const list : lists)
            list->AddWaiter(record);
    });
    if (!err)
        err = SuspendUntilRelaunch(1, call.clump, record->occurrence, record->handler, call.timeout);
    if (!err)
        return kNoErr;
    for (SynchRec* const list : lists)
        list->RemoveWaiter(record->occurrence);
    record->mustSuspend = 0;
    return err;
}

static MgErr WaitIn(SynchRec& list, const MechCall& call)
{
    SynchRec* const lists[] = {&list};
    return WaitIn(lists, call);
}

MgErr MechFactory::TimeOut(uint32_t refnum, SynchRec MechUnit::*list, uint32_t occurrence)
{
    const HeldUnit unit(*this, refnum);
    if (!unit)
        return kArgErr;
    const bool hasWaited = ((*unit).*list).TimeOutWaiter(occurrence, refnum);
    if (!hasWaited && list == &MechUnit::writers && unit->buffer.HasRoom())
        // The writer had been given room, but was stopped before it used it. The next one gets it.
        unit->writers.WakeNext(refnum);
    return kNoErr;
}

// -- Putting in

static uint32_t NextSequence(uint32_t* counter)
{
    const uint32_t sequence = AtomicIncrement(counter);
    return sequence ? sequence : AtomicIncrement(counter);  // 0 stands for no notification
}

// Waiters of several notifiers must see the notifications in the order of their numbers.
MgErr MechFactory::Publish(MechUnit& unit, uint32_t refnum, void* notificationInOut)
{
    const ThMutexHolder holder(m_wakeMutex);
    if (const MgErr err = unit.buffer.HaveSlots())
        return err;
    const uint32_t sequence = NextSequence(m_sequenceCounter);
    const MgErr err = unit.readers.WakeNextWithData(unit.buffer.Type(), notificationInOut, sequence, refnum, unit.refnums);
    if (err && err != kCompletedErr)
        return err;  // the former notification remains valid
    unit.sequence = sequence;
    if (!err)
        return unit.buffer.Insert(notificationInOut, true);
    unit.buffer.Clear();  // the former notification is out of date
    return kNoErr;
}

static MgErr PutIn(MechUnit& unit, uint32_t refnum, int32_t position, void* datum, OrNull<uint8_t*> overflow)
{
    if (const MgErr err = unit.buffer.HaveSlots())  // checked first: a reader must not get an element if the call then fails
        return err;
    if (!unit.buffer.Count())
        if (const MgErr err = unit.readers.WakeNextWithData(unit.buffer.Type(), datum, uint32_t(position), refnum, {}))
            return err;
    return unit.buffer.Insert(datum, position == kAtBack, overflow);
}

MgErr MechFactory::InsertMech(const MechCall& call, int32_t position, void* datumInOut, OrNull<uint8_t*> overflow)
{
    const HeldUnit unit(*this, call.refnum);
    if (!unit || !datumInOut)
        return kArgErr;
    if (const MgErr err = CheckContext(*unit, ContextOf(call.clump), "InsertMech"))
        return err;
    const MgErr err = m_sequenceCounter ? Publish(*unit, call.refnum, datumInOut) : PutIn(*unit, call.refnum, position, datumInOut, overflow);
    if (err == kBufferFullErr && call.record)
        return WaitIn(unit->writers, call);
    return err ? err : kCompletedErr;
}

// -- Taking out

// Returns kNoErr if there is nothing for this caller yet, and kCompletedErr if it got an element.
MgErr MechFactory::FetchTop(MechUnit& unit, const MechCall& call, OrNull<void*> destination, const SeenNotification& seen)
{
    const bool isSeen = seen.last && *seen.last && MillisecCmp(unit.sequence, *seen.last) <= 0;
    const bool waitsForNext = isSeen || seen.ignorePrevious;
    if (!waitsForNext && !unit.buffer.Count())
        return kNoErr;
    MgErr err = kNoErr;
    if (!waitsForNext) {
        err = unit.buffer.Remove(destination, call.record->preview);
        // A preview leaves the element in place, so there is no room for a writer. One that was woken for nothing would have to queue up
        // again.
        if (!call.record->preview)
            unit.writers.WakeNext(call.refnum);
    }
    if (seen.last && !err)
        *seen.last = unit.sequence;
    return err || waitsForNext ? err : kCompletedErr;
}

MgErr MechFactory::FetchMech(const MechCall& call, OrNull<void*> destinationToKeep, const SeenNotification& seen)
{
    if (!call.record) {
        DBG_REPORT(kDWarn, "RelaunchData cannot be NULL");
        return kArgErr;
    }
    const HeldUnit unit(*this, call.refnum);
    if (!unit)
        return kArgErr;
    if (const MgErr err = CheckContext(*unit, ContextOf(call.clump), "FetchTopSECURE"))
        return err;
    if (const MgErr err = FetchTop(*unit, call, destinationToKeep, seen))
        return err;
    const MgErr err = WaitIn(unit->readers, call);
    if (!err)
        unit->writers.WakeNext(call.refnum);  // a writer that was woken for the free room may have been stopped
    return err;
}

MgErr MechFactory::FlushMech(OrNull<const QElement*> clump, uint32_t refnum, const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue)
{
    const HeldUnit unit(*this, refnum);
    if (!unit)
        return kArgErr;
    if (const MgErr err = CheckContext(*unit, ContextOf(clump), "FlushMech"))
        return err;
    const MgErr err = unit->GetAll(arrayTypeOrNone, arrayOrValue, false);
    unit->writers.WakeAll(0, refnum, false);
    return err;
}
