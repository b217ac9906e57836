/*
 * Takes the program's calls on notifiers, checks and repacks their arguments, and passes them to
 * the factory in g_NMF. A send goes to InsertMech and then, if events are wanted, reports a copy
 * made beforehand. A wait prepares the relaunch record first and then goes to FetchMech for one
 * notifier or WaitForMany for several; kCompletedErr means that it was served at once, kNoErr that
 * the clump is now suspended. What a waiter has already seen is kept by the program between calls,
 * as one number or as a map from refnum to number.
 */
#include "services/queues/Notifiers.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "exec/dataspace/DSHeader.h"
#include "services/queues/MechCalls.h"
#include "services/queues/QueuesAndNotifiersService.h"
#include "types/kinds/containers/ArrayData.h"

// Only exactly 1 counts as true in `create`; a 2 is passed on as false.
MgErr NotifierObtain(OrNull<QElement*> clump, OrNull<LStrHandle*> name, const DSTM* map, int32_t typeIndex, TrueIfOne create,
                     OrNull<uint8_t*> isNew, uint32_t* refnum, void* unused)
{
    if (!g_NMF) {
        DBG_REPORT(kDWarn, "notifiermechfactory not initialized. Why?");
        return kFailureErr;
    }
    return g_NMF->ObtainMech(clump, name ? *name : nullptr, TypeAt(map, typeIndex), create == 1, isNew, refnum, 1, true);
}

MgErr NotifierRelease1(OrNull<QElement*> clump, uint32_t refnum, Bool32 destroy, OrNull<void*> notification, OrNull<const DSTM*> map,
                       int32_t typeIndex, OrNull<LStrHandle*> name, OrNull<void*> unused)
{
    return WithFactory(g_NMF, refnum, [=](MechFactory& notifiers) {
        return notifiers.ReleaseMech(clump, refnum, destroy, TypeAt(map, typeIndex), notification, name);
    });
}

MgErr NotifierStatus(OrNull<QElement*> clump, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<int32_t*> pendingReaders, OrNull<const DSTM*> map,
                     int32_t typeIndex, OrNull<void*> notification, void* unused)
{
    MechStatus status;
    const MgErr err = WithFactory(g_NMF, refnum, [&](MechFactory& notifiers) {
        return notifiers.GetStatusOfMech(ContextOf(clump), refnum, name, &status, TypeAt(map, typeIndex), notification);
    });
    // After an error the status can't be relied on, so the outputs get fixed values instead: no
    // name, and 0 readers.
    if (err)
        GiveNoName(name);
    Give(pendingReaders, err ? 0 : status.pendingRemove);
    return err;
}

// -- Sending

namespace {

// Copy of a notification for events. It is made before the notification is sent, since a waiting reader swaps the notification for its old
// value.
class EventCopy {
public:
    EventCopy(const TDR& type, OrNull<const void*> notification) : m_type(type)
    {
        // Without a copy m_err stays kNoErr, so Fire does nothing and reports success.
        if (!notification || !Component<INotifierEvents>::Get().IsWanted())
            return;
        // A type of size 0 still asks for one byte, as a null pointer is taken to mean that memory
        // ran out.
        m_copy = DSNewPClr(uint32_t(std::max(type.DataSize(), 1)));
        m_err = m_copy ? type.CopyData(notification, m_copy, GetCurrentKQContext(), 0) : kMemErr;
    }
    ~EventCopy()
    {
        if (!m_copy)
            return;
        (void)m_type.DeflateDatum(m_copy, 1);
        DSDisposePtr(m_copy);
    }
    EventCopy(const EventCopy&) = delete;
    EventCopy& operator=(const EventCopy&) = delete;

    MgErr Fire(uint32_t refnum)
    {
        // The exchange gives the copy away and leaves null here, so the destructor won't free it.
        // A copy that failed halfway isn't sent, and stays for the destructor.
        if (m_copy && !m_err)
            Component<INotifierEvents>::Get().Sent(refnum, m_type, std::exchange(m_copy, nullptr), MilliSecs());
        return m_err;
    }

private:
    const TDR& m_type;
    void* m_copy = nullptr;
    MgErr m_err = kNoErr;
};

}  // namespace

MgErr NotifierSend(OrNull<QElement*> clump, uint32_t refnum, void* notificationInOut, OrNull<const DSTM*> map, int32_t typeIndex, void* unused)
{
    EventCopy event(TypeAt(map, typeIndex), notificationInOut);
    const MgErr err = WithFactory(g_NMF, refnum, [=](MechFactory& notifiers) {
        // The call has no record, so InsertMech returns its error at once and never suspends the
        // sender.
        return notifiers.InsertMech({clump, refnum}, 0, notificationInOut, nullptr);
    });
    // InsertMech reports success as kCompletedErr, which becomes kNoErr here. A failed copy is
    // reported only now, when the notification has already been sent.
    return err == kCompletedErr ? event.Fire(refnum) : err;
}

// -- Waiting

static MgErr WaitForNext(const MechCall& call, OrNull<void*> destination, bool preview, const SeenNotification& seen)
{
    if (const MgErr err = BeginWait(call, preview, destination))
        return err;
    return WithFactory(g_NMF, call.refnum, [&](MechFactory& notifiers) { return notifiers.FetchMech(call, destination, seen); });
}

// A notification counts as new if its number is later than *lastSeenInOut, where 0 means none
// seen. With 7 there, a notifier whose last number is 7 makes the clump wait, while 8 is delivered
// and stored.
MgErr NotifierWait(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview,
                   Bool32 ignorePrevious, uint32_t* lastSeenInOut)
{
    return lastSeenInOut ? WaitForNext({clump, refnum, record, timeoutMs}, destinationToKeep, preview, {ignorePrevious != 0, lastSeenInOut}) : kArgErr;
}

// Removes entries of deleted notifiers. A program may create a notifier for each wait, and the map would grow without limit.
static void ForgetDeadNotifiers(SeqCountMap& seen)
{
    std::erase_if(seen, [](const auto& entry) { return !g_NMF || !g_NMF->IsLive(entry.first); });
    // Sets the size that triggers the next sweep, so that a map full of live notifiers isn't
    // searched at each wait. With a limit of 100, 80 survivors raise it to 160, while 30 leave it
    // at 100.
    seen.crowded = std::max(seen.crowded, 2 * seen.size());
}

static SeqCountMap* HistoryIn(SeqCountMap** history)
{
    if (!*history)
        *history = new SeqCountMap;
    // The sweep comes before the caller adds or looks up its entry, so it can't remove one that is
    // in use.
    if ((*history)->size() >= (*history)->crowded)
        ForgetDeadNotifiers(**history);
    return *history;
}

MgErr NotifierWaitWithHist(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview,
                           Bool32 ignorePrevious, SeqCountMap** historyInOut)
{
    if (!historyInOut)
        return kFailureErr;
    // The entry is added before the wait: once the clump waits, it may run on another thread, which then uses the map.
    SeqCountMap& seen = *HistoryIn(historyInOut);
    const auto [entry, isNew] = seen.try_emplace(refnum, 0);
    const MgErr err = WaitForNext({clump, refnum, record, timeoutMs}, destinationToKeep, preview, {ignorePrevious != 0, &entry->second});
    // Takes back only an entry that this call added; an older one still holds a valid number.
    // After kNoErr the map isn't touched, as the relaunched clump may already be using it.
    if (err && err != kCompletedErr && isNew)
        seen.erase(entry);
    return err;
}

int32_t SetSeqNumIntoSeqCountMap(uint32_t refnum, uint32_t sequence, OrNull<SeqCountMap**> history)
{
    // Stores into an existing map only; it doesn't create one.
    if (history && *history)
        (**history)[refnum] = sequence;
    return 0;
}

int32_t UninitSeqCountMap(OrNull<SeqCountMap**> history)
{
    // The program's pointer becomes null, so a second call does no harm and a later wait starts a
    // new map.
    if (history)
        delete std::exchange(*history, nullptr);
    return 0;
}

static MgErr WaitForAny(const MechCall& call, int32_t count, const uint32_t* refnums, OrNull<Int32ArrayHandle> keys, ManyWait wait)
{
    // A negative count must be stopped here, since the cast to size_t below would turn it into a
    // huge length.
    if (!call.record || !refnums || count < 1)
        return kArgErr;
    ResetRelaunchData(call.record, call.clump, 0, true, call.record->destination, keys);
    wait.refnums = {refnums, size_t(count)};
    // Emptied first, because WaitForMany replaces the array only if it delivers something.
    // Otherwise old elements would remain after an error or during the wait.
    if (wait.notifications)
        if (const MgErr err = Set1DArraySizeFromTDR(ArrayElementOf(wait.type), wait.notifications, 0))
            return err;
    return g_NMF ? g_NMF->WaitForMany(call, wait) : kArgErr;
}

MgErr NotifierWaitMany(OrNull<QElement*> clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, OrNull<const DSTM*> map, int32_t notificationTypeIndex,
                       OrNull<UHandle*> notifications, RelaunchData* record, uint8_t ignorePrevious, OrNull<uint32_t*> lastSeenInOut,
                       OrNull<Int32ArrayHandle> keys, OrNull<Int32ArrayHandle*> refnumsOut)
{
    // One number serves all the notifiers. If it is 5 and they stand at 4, 6 and 7, the last two
    // are delivered and it becomes 7. WaitForAny fills in the empty first field, the refnums.
    return WaitForAny({clump, 0, record, timeoutMs}, count, refnums, keys,
                      {{}, TypeAt(map, notificationTypeIndex), notifications, refnumsOut, ignorePrevious != 0, lastSeenInOut, nullptr});
}

MgErr NotifierWaitManyWithHist(OrNull<QElement*> clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, OrNull<const DSTM*> map, int32_t notificationTypeIndex,
                               OrNull<UHandle*> notifications, RelaunchData* record, uint8_t ignorePrevious, SeqCountMap** historyInOut,
                               OrNull<Int32ArrayHandle> keys, OrNull<Int32ArrayHandle*> refnumsOut)
{
    if (!historyInOut)
        return kFailureErr;
    // Here each notifier is compared with its own number in the map, and only those that delivered
    // something get a new one.
    return WaitForAny({clump, 0, record, timeoutMs}, count, refnums, keys,
                      {{}, TypeAt(map, notificationTypeIndex), notifications, refnumsOut, ignorePrevious != 0, nullptr, HistoryIn(historyInOut)});
}

MgErr NotifierCancel(OrNull<QElement*> clump, uint32_t refnum, OrNull<const DSTM*> map, int32_t typeIndex, OrNull<void*> notification, void* unused)
{
    // Flushing takes the notification out but leaves the unit's sequence number alone, and wakes
    // no readers.
    return WithFactory(g_NMF, refnum, [=](MechFactory& notifiers) { return notifiers.FlushMech(clump, refnum, TypeAt(map, typeIndex), notification); });
}

MgErr NotifierTimeout(RelaunchData* record) { return TimeOutOf(g_NMF, &MechUnit::readers, record); }

MgErr NotifierSpecialTimeoutForMultiple(uint32_t refnum, uint32_t occurrence)
{
    // Looks on this one notifier's list only, whereas a wait for several puts its record on the
    // list of each.
    return WithFactory(g_NMF, refnum, [=](MechFactory& notifiers) { return notifiers.TimeOut(refnum, &MechUnit::readers, occurrence); });
}

int32_t IsNotifierRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t)
{
    // The status is requested only for its error code: no error gives 1, any error 0.
    return !WithFactory(g_NMF, uint32_t(refnum), [=](MechFactory& notifiers) {
        return notifiers.GetStatusOfMech(context, uint32_t(refnum), nullptr, nullptr, GNullTD(), nullptr);
    });
}
