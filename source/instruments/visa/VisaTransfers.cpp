/*
 * Reads and writes VISA sessions for compiled code, either waiting for the result or in steps: one
 * call starts a transfer, and later calls poll or abort it as the mode in the caller's VisaIOState
 * says. A started transfer has its own buffer and is listed in the session's record. Whoever takes
 * an end from the session's queue notes it for the transfer it belongs to, so one clump may
 * receive another's end. A transfer that was given up stays listed until the library has finished
 * with its buffer. gRefObjMutex guards the lists and isn't held during library calls.
 */
#include "instruments/visa/VisaTransfers.h"
#include "core/DebugStream.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "instruments/visa/VisaSession.h"
#include "text/strings/LString.h"
#include <algorithm>
#include <iterator>
#include <utility>

uint32_t VisaDeadline(uint32_t timeoutMs)
{
    if (timeoutMs == kVisaNoTimeout)
        return kVisaNoTimeout;
    // The sum may wrap: at clock 0xFFFFFFF0 a time-out of 0x20 ms gives the deadline 0x10. Because
    // of the cap, a deadline is at most half the clock's range ahead, so that wrapped times can
    // still be told apart.
    const uint32_t deadline = MilliSecs() + std::min(timeoutMs, uint32_t(INT32_MAX));
    // A sum that happens to equal the mark for "never" would make the wait endless, so it is moved
    // 1 ms earlier.
    return deadline == kVisaNoTimeout ? deadline - 1 : deadline;
}
bool VisaDeadlineHasPassed(ClockTime deadlineOrNever) { return deadlineOrNever != kVisaNoTimeout && MillisecCmp(MilliSecs(), deadlineOrNever) >= 0; }

void* HandleOrItsPlace(OrNull<void*> handleOrPlace)
{
    // Whatever fails DSCheckHandle is read as the address of a handle, so callers may pass only
    // null, a handle or such an address.
    return !handleOrPlace || DSCheckHandle(handleOrPlace) == kNoErr ? handleOrPlace : *static_cast<void**>(handleOrPlace);
}

// -- The ends of transfers

static constexpr uint32_t kLastWait = 250;  // for a transfer that was told to end

// Returns the first match in list order, or null. The plain pointer holds no reference: use it
// only while the mutex keeps the list unchanged.
template <class Condition> static VisaTransfer* FindThat(const VisaTransfers& transfers, Condition condition)
{
    const auto found = std::ranges::find_if(transfers, [=](const VisaTransferPtr& each) { return condition(*each); });
    return found == transfers.end() ? nullptr : found->Get();
}
static bool IsStarting(const VisaTransfer& transfer) { return transfer.phase == VisaTransfer::kStarting; }

// Returns null if the number belongs to a transfer that is just starting. The number of a finished transfer may be in use again, and some
// libraries give none, or a wrong one.
VisaTransfer* VisaTransfers::FindByJob(uint32_t jobOrNone) const
{
    VisaTransfer* const known = FindThat(*this, [=](const VisaTransfer& each) { return jobOrNone && each.job == jobOrNone && !each.isOver; });
    VisaTransfer* const starting = known ? nullptr : FindThat(*this, IsStarting);
    // While a transfer is starting, an unmatched number gives null, since it may turn out to be
    // that transfer's. An end without a number goes to the starting transfer at once.
    if (known || starting)
        return jobOrNone ? known : starting;
    // Nothing matches and nothing is starting: the end is credited to the first running transfer.
    return FindThat(*this, [](const VisaTransfer& each) { return each.phase == VisaTransfer::kRunning; });
}

// Both are needed: the program no longer wants the result, and the library no longer uses the
// buffer.
static bool IsDone(const VisaTransferPtr& transfer) { return transfer->phase == VisaTransfer::kAbandoned && transfer->isOver; }

// Ends without a usable number don't tell which buffer is free. Once there are as many of them as
// unfinished transfers, all must have ended. With two unfinished, the first such end only counts
// 1; the second makes 2, marks both as over and resets the count. It is also called with 0,
// because a known end lowers the number of unfinished transfers and may thereby reach the same
// point.
void VisaTransfers::CountEnds(size_t unknownCount)
{
    m_endsOfUnknown += unknownCount;
    if (m_endsOfUnknown < size_t(std::ranges::count_if(m_all, [](const VisaTransferPtr& each) { return !each->isOver; })))
        return;
    for (const VisaTransferPtr& each : m_all)
        each->isOver = true;
    m_endsOfUnknown = 0;
}

// Returns false if the end may belong to a transfer that is still starting; the caller then has to
// keep it and offer it again.
bool VisaTransfers::NoteEnd(const VisaTransferEnd& end)
{
    VisaTransfer* const transfer = FindByJob(end.job);
    if (!transfer && FindThat(*this, IsStarting))
        return false;
    // Only an exact match of numbers proves that this buffer is free. A guessed transfer gets the
    // result below, but isn't marked as over by itself.
    const bool isKnown = transfer && end.job && transfer->job == end.job;
    if (isKnown)
        transfer->isOver = true;
    CountEnds(!isKnown);
    // An abandoned transfer keeps its phase, or IsDone would no longer release it.
    if (transfer && transfer->phase != VisaTransfer::kAbandoned) {
        transfer->status = end.status;
        transfer->count = end.count;
        transfer->phase = VisaTransfer::kEnded;
    }
    return true;
}

VisaTransfers::Dropped VisaTransfers::TakeDone()
{
    Dropped dropped;
    // Copied before they are erased, so that the list's references aren't the last ones and the
    // caller decides when the memory is freed.
    std::ranges::copy_if(m_all, std::back_inserter(dropped), IsDone);
    std::erase_if(m_all, IsDone);
    return dropped;
}

VisaTransferPtr VisaTransfers::Remove(const VisaTransfer* transfer)
{
    const auto place = std::ranges::find(m_all, transfer, &VisaTransferPtr::Get);
    if (place == m_all.end())
        return nullptr;
    // Takes a reference before the list drops its own.
    const VisaTransferPtr removed = *place;
    m_all.erase(place);
    return removed;
}

// NoteEarlyEnds calls this with gRefObjMutex already held, so it relies on a mutex that its owner
// may lock again.
static void NoteEnd(VisaSesnRecord* record, const VisaTransferEnd& end)
{
    VisaTransfers::Dropped dropped;  // deleted after the mutex is released
    const ThMutexHolder lock(gRefObjMutex);
    if (!record->transfers.NoteEnd(end))
        record->earlyEnds.push_back(end);
    dropped = record->transfers.TakeDone();
}

// Notes ends that arrived before their transfer's number was known. Call with the mutex held, as soon as a transfer has its number.
static void NoteEarlyEnds(VisaSesnRecord* record)
{
    // The list is emptied first, because NoteEnd may put an end back into it if another transfer
    // is still starting.
    for (const VisaTransferEnd& end : std::exchange(record->earlyEnds, {}))
        NoteEnd(record, end);
}

// Takes one end from the session's queue, which may be that of any transfer. Returns kVisaTimeout if there is none.
static int32_t TakeEnd(const VisaHold& hold, uint32_t wait)
{
    uint32_t type = 0, event = 0;
    const VisaCallScope scope(kVisaServesAll);
    // Only a real wait is registered as a waiting clump. A wait of 0 just looks into the queue and
    // returns at once.
    const int32_t waited = wait ? CallVisaAndWait(hold, &VisaCalls::viWaitOnEvent, uint32_t(kVisaIOCompletion), wait, &type, &event)
                                : CallVisaInScope(scope, &VisaCalls::viWaitOnEvent, hold.session, uint32_t(kVisaIOCompletion), wait, &type, &event);
    if (waited < 0 || waited == kResourceNotFoundErr)
        return waited;
    if (!event)
        return kVisaTimeout;
    VisaTransferEnd end;
    // The attributes must be read before the event is closed. The event belongs to whoever took it
    // from the queue, so it is closed here.
    for (const auto& [attribute, value] : {std::pair(kVisaJob, static_cast<void*>(&end.job)), {kVisaJobStatus, &end.status}, {kVisaJobCount, &end.count}})
        (void)CallVisaInScope(scope, &VisaCalls::viGetAttribute, event, uint32_t(attribute), value);
    (void)CallVisaInScope(scope, &VisaCalls::viClose, event);
    NoteEnd(hold.record, end);
    // Tells only that some end was taken. The caller has to check whether its own transfer has
    // ended.
    return kNoErr;
}

static bool HasEnded(const VisaTransfer& transfer) { return transfer.phase == VisaTransfer::kEnded; }

// Returns 0 if the transfer has ended. Otherwise returns why this isn't known: kVisaTimeout while the transfer goes on.
static int32_t AwaitEnd(const VisaHold& hold, const VisaTransfer& transfer, uint32_t wait)
{
    const uint32_t begin = wait ? MilliSecs() : 0;
    while (!HasEnded(transfer)) {
        // `wait` covers all rounds together. If 100 of 250 ms pass until another transfer's end
        // arrives, the next round waits 150. When the time is used up, the queue is still emptied
        // without waiting.
        const uint32_t waited = wait ? MilliSecs() - begin : 0;
        if (const int32_t status = TakeEnd(hold, waited < wait ? wait - waited : 0))
            return HasEnded(transfer) ? int32_t(kNoErr) : status;  // another clump may have taken the end from the queue
    }
    return kNoErr;
}

// Gives up a transfer whose result is no longer needed. Its memory is kept until the library has finished with it.
static void LetGo(const VisaHold& hold, VisaTransfer* transfer)
{
    // Declared before the lock, so that it is destroyed after the mutex has been released.
    VisaTransfers::Dropped dropped;
    const ThMutexHolder lock(gRefObjMutex);
    hold.record->transfers.LetGo(transfer);
    // If the library has already finished with the transfer, it leaves the list here; otherwise a
    // later NoteEnd removes it.
    dropped = hold.record->transfers.TakeDone();
}

// -- Programs that end, or are stopped, before their transfer: its answer would otherwise go to the next transfer.

static VisaTransferPtr FindByNumber(uint32_t number, VisaHold* hold)
{
    // The cleanup gets a number instead of a pointer, since the transfer may be gone by then. That
    // costs a search through the records of all reference objects.
    const ThMutexHolder lock(gRefObjMutex);
    for (int32_t i = 0, count = RefObjListCount(true); i < count; i++)
        if (VisaSesnRecord* const record = RefObjAt(i, true)->visaRecord)
            for (const VisaTransferPtr& each : record->transfers)
                if (each->number == number) {
                    *hold = {record, record->session};
                    return each;
                }
    return nullptr;
}

// Runs when the program that started the transfer ends or is stopped. It finds nothing, and does
// nothing, if the transfer has left its list.
static void EndWithProgram(void* number)
{
    VisaHold hold;
    const VisaTransferPtr transfer = FindByNumber(uint32_t(reinterpret_cast<uintptr_t>(number)), &hold);
    if (!transfer)
        return;
    if (const uint32_t job = transfer->job) {
        // Counted before the call is handed over, so that a new transfer on this session already
        // sees it in AwaitTransferEnds. The function copies `hold`, which keeps the record until
        // the count is lowered again.
        hold.record->transferEnds++;
        CallVisaElsewhere([=] {
            // The library may have given the number of a closed session to another one, whose
            // transfer must not be ended.
            if (!VIsClosed(hold))
                (void)CallVisa(&VisaCalls::viTerminate, hold.session, uint16_t(0), job);
            hold.record->transferEnds--;
        });
    }
    // The result is given up at once, without waiting for viTerminate; the buffer stays until the
    // end is noted.
    LetGo(hold, transfer);
}

// Waits for transfers that were given up, because until they end they would receive the next answer.
static void AwaitTransferEnds(const VisaSesnRecord& record)
{
    constexpr uint32_t kLongest = 5000;
    const uint32_t begin = record.transferEnds ? MilliSecs() : 0;
    // Waits at most 5 s, and less if the clump itself is stopped, so a library that hangs can't
    // block the program for good. The unsigned difference stays right when the clock wraps.
    while (record.transferEnds && MilliSecs() - begin < kLongest && !IsCurrentClumpStopped())
        ThSleep(1);
}
// The pointer carries the number itself and must not be dereferenced. Registering and removing a
// cleanup need the same value.
static void* NumberOf(const VisaTransfer& transfer) { return reinterpret_cast<void*>(uintptr_t(transfer.number)); }
static void ForgetCleanup(const VisaTransfer& transfer)
{
    // Without a clump, VWhenProgramEnds has registered nothing.
    if (transfer.clump)
        (void)RTSetCleanupProc(EndWithProgram, NumberOf(transfer), kCleanupRemove);
}

// -- One call of compiled code

namespace {

// Lives for one call and works directly on the caller's variables. Results travel on two ways:
// what became of the transfer goes to m_state->status, while the methods return errors of memory,
// of the refnum or of reading the time-out. Run fills m_hold before any other method needs it.
class VisaIO {
public:
    VisaIO(LStrHandle* data, uint32_t limit, uint32_t* count, VisaIOState* state, bool isRead)
        : m_data(data), m_limit(limit), m_count(count), m_state(state), m_isRead(isRead)
    {
    }
    int32_t Run(OrNull<RefObject*> refnum, const TDR& type);

private:
    bool HasTimeLeft(uint32_t begin);
    void MoveAndWait(uint32_t size);
    int32_t Wait();
    int32_t Start();
    int32_t Poll();
    int32_t Abort();

    bool QueuesEnds();
    MgErr NewTransfer(VisaTransferPtr* transfer);
    int32_t CallLibrary(VisaTransfer* transfer);
    VisaTransferPtr FindOwn() const;
    void EndFormer();
    int32_t Terminate(const VisaTransfer& transfer) const;
    MgErr Finish(VisaTransfer* transfer);
    int32_t ForceEnd(VisaTransfer* transfer);
    int32_t GiveUp(VisaTransfer* transfer, int32_t status);
    int32_t HaveNothing(int32_t result);

    VisaHold m_hold;
    LStrHandle* const m_data;
    const uint32_t m_limit;
    uint32_t* const m_count;
    VisaIOState* const m_state;
    const bool m_isRead;
};

}  // namespace

// Cuts the program's string to the bytes that were read. The string becomes null if there are none.
static MgErr CutRead(LStrHandle* data, uint32_t count, uint32_t limit)
{
    // A count beyond the buffer can't be right, so the string is left as it is.
    if (count > limit)
        return kNoErr;
    if (!count)
        return DSDisposeHandleAndClear(data);
    // The handle holds a 4-byte length and the text: with a limit of 100 and 12 bytes read, it
    // shrinks from 104 to 16 bytes.
    const MgErr err = count < limit ? DSSetHandleSize(*data, count + sizeof(int32_t)) : kNoErr;
    if (!err)
        (**data)->cnt = int32_t(count);
    return err;
}

static MgErr MakeRoom(LStrHandle* data, uint32_t limit)
{
    // Otherwise the size could wrap in 32 bits: 0xFFFFFFFD + 4 would give 1, far too small for the
    // bytes that follow.
    if (limit > UINT32_MAX - sizeof(int32_t))
        return kMemErr;
    const MgErr err = DSSetHandleSizeOrNewHandle(data, limit + sizeof(int32_t));
    if (!err)
        (**data)->cnt = 0;
    return err;
}

// An existing string keeps its memory and only loses its length; a null one is made, so that the
// program has a valid string.
static MgErr MakeEmpty(LStrHandle* data)
{
    if (!*data)
        return MakeRoom(data, 0);
    (**data)->cnt = 0;
    return kNoErr;
}

// Tells whether the session's time-out allows another call. The library would give each further call the whole time again.
bool VisaIO::HasTimeLeft(uint32_t begin)
{
    // Starts at 0, so that if viGetAttribute fails without storing a value, no time is left and
    // the call isn't repeated.
    uint32_t timeout = 0;
    (void)CallVisa(&VisaCalls::viGetAttribute, m_hold.session, uint32_t(kVisaTimeoutAttribute), static_cast<void*>(&timeout));
    const bool hasTime = timeout == kVisaNoTimeout || MilliSecs() - begin < timeout;
    if (!hasTime)
        m_state->status = kVisaTimeout;
    return hasTime;
}

// Moves data and waits for the end. Adds the transferred bytes to *m_count, also if an end for another transfer arrives first.
void VisaIO::MoveAndWait(uint32_t size)
{
    const uint32_t begin = MilliSecs();
    VisaWait wait(m_hold.record);
    // Goes on only if the call was ended for another program's sake. If 40 of 100 bytes had
    // arrived, the next round asks for 60 and puts them at offset 40. HasTimeLeft comes last
    // because it replaces the status by kVisaTimeout.
    do {
        uint8_t* const data = LHStrBuf(*m_data) + *m_count;
        uint32_t count = 0;
        m_state->status = m_isRead ? CallVisa(&VisaCalls::viRead, m_hold.session, data, size - *m_count, &count)
                                   : CallVisa(&VisaCalls::viWrite, m_hold.session, data, size - *m_count, &count);
        *m_count += count;
    } while (*m_count < size && wait.GoesOnAfter(m_state->status, m_hold) && HasTimeLeft(begin));
}

int32_t VisaIO::Wait()
{
    // A failed transfer still returns kNoErr here; its error is in m_state->status.
    if (!m_isRead) {
        MoveAndWait(uint32_t(LHStrLen(*m_data)));
        return kNoErr;
    }
    if (const MgErr err = MakeRoom(m_data, m_limit))
        return err;
    MoveAndWait(m_limit);
    return CutRead(m_data, *m_count, m_limit);
}

// -- Starting

bool VisaIO::QueuesEnds()
{
    // `rights` is held across the check and the call, so that two clumps can't both enable the
    // event. It is locked before gRefObjMutex, as the order of locks demands.
    const ThMutexHolder rights(m_hold.record->rights);
    if (m_hold.record->queuesCompletions)
        return true;
    m_state->status = CallVisa(&VisaCalls::viEnableEvent, m_hold.session, uint32_t(kVisaIOCompletion), uint16_t(kVisaQueue), 0u);
    if (m_state->status < 0 || m_state->status == kResourceNotFoundErr)
        return false;
    const ThMutexHolder lock(gRefObjMutex);
    // The refnum may have been closed or reopened during the call. The event was then enabled for
    // the old session, and the flag must not be set for the new one.
    if (m_hold.record->session == m_hold.session)
        return m_hold.record->queuesCompletions = true;
    m_state->status = kVisaInvalidObject;
    return false;
}

MgErr VisaIO::NewTransfer(VisaTransferPtr* made)
{
    VisaTransferPtr transfer = new VisaTransfer(m_state, GetCurrentQElement(), m_isRead);
    transfer->limit = m_isRead ? m_limit : uint32_t(LHStrLen(*m_data));
    // The library works on this buffer after the call has returned, when the program may already
    // have changed or moved its own string. A write therefore copies the text.
    MgErr err = m_isRead ? MakeRoom(transfer->data.Slot(), m_limit) : DSCopyHandle(transfer->data.Slot(), *m_data);
    if (!err && m_isRead)
        err = MakeEmpty(m_data);
    if (err)
        return err;
    const ThMutexHolder lock(gRefObjMutex);
    // Checked under the same lock that adds the transfer, so that none is added to a session other
    // than the one it will run on.
    if (m_hold.record->session != m_hold.session)
        return kVisaInvalidObject;
    m_hold.record->transfers.Add(transfer);
    *made = transfer;
    return kNoErr;
}

static bool IsUnderWay(int32_t status)
{
    // With these two errors the transfer is also treated as started: it stays listed, and the
    // program polls for its end.
    return (status >= 0 && status != kResourceNotFoundErr) || status == kVisaQueueError || status == kVisaInProgress;
}

int32_t VisaIO::CallLibrary(VisaTransfer* transfer)
{
    uint32_t job = 0;
    uint8_t* const data = LHStrBuf(transfer->data);
    const int32_t status = m_isRead ? CallVisa(&VisaCalls::viReadAsync, m_hold.session, data, transfer->limit, &job)
                                    : CallVisa(&VisaCalls::viWriteAsync, m_hold.session, data, transfer->limit, &job);
    // The end may be taken from the queue by another clump before this point. With the number
    // stored, ends that were put aside can be matched.
    const ThMutexHolder lock(gRefObjMutex);
    transfer->job = job;
    // An end without a number, or the program's cleanup, may have changed the phase during the
    // call; that must not be undone.
    if (transfer->phase == VisaTransfer::kStarting)
        transfer->phase = VisaTransfer::kRunning;
    if (IsUnderWay(status))
        NoteEarlyEnds(m_hold.record);
    return status;
}

// Returns the result of a transfer that didn't happen. A program that reads gets a null string.
int32_t VisaIO::HaveNothing(int32_t result)
{
    // A failure to free the string takes precedence over `result`.
    const MgErr err = m_isRead ? DSDisposeHandleAndClear(m_data) : kNoErr;
    return err ? err : result;
}

int32_t VisaIO::Start()
{
    EndFormer();
    uint32_t timeout = 0;
    const int32_t result = CallVisa(&VisaCalls::viGetAttribute, m_hold.session, uint32_t(kVisaTimeoutAttribute), static_cast<void*>(&timeout));
    // If the time-out can't be read, the deadline is now, so the transfer is soon forced to end
    // instead of running without limit.
    m_state->deadline = VisaDeadline(result ? 0 : timeout);
    if (!QueuesEnds())
        return HaveNothing(result);
    VisaTransferPtr transfer;
    if (const MgErr err = NewTransfer(&transfer))
        return err;
    // Registered before the library is called, so that a program that is stopped during the call
    // still gives up its transfer.
    VWhenProgramEnds(EndWithProgram, NumberOf(*transfer));
    m_state->status = CallLibrary(transfer);
    if (IsUnderWay(m_state->status)) {
        m_state->pending = 1;
        return result;
    }
    // Nothing was started, so no end will come: the cleanup and the list entry have to be taken
    // back here.
    ForgetCleanup(*transfer);
    const ThMutexHolder lock(gRefObjMutex);
    (void)m_hold.record->transfers.Remove(transfer);  // the transfer is still referenced here
    return HaveNothing(result);
}

// -- Asking, and ending

// Finds the transfer by the state of its clump. Compiled code may have moved the state while the transfer was running.
VisaTransferPtr VisaIO::FindOwn() const
{
    if (!m_hold.record)
        return nullptr;
    const ThMutexHolder lock(gRefObjMutex);
    VisaTransfer* oldest = nullptr;
    for (const VisaTransferPtr& each : m_hold.record->transfers) {
        // A read and a write may run side by side, so the direction must match as well.
        if (each->phase == VisaTransfer::kAbandoned || each->isRead != m_isRead)
            continue;
        if (each->owner == m_state)
            return each;
        // If no transfer has this state's address, the state may have been moved. The clump's
        // first transfer is then taken, but only if the state says that one is pending.
        if (!oldest && m_state->pending && each->clump == GetCurrentQElement())
            oldest = each.Get();
    }
    return oldest;
}

int32_t VisaIO::Terminate(const VisaTransfer& transfer) const
{
    const uint32_t job = transfer.job;
    // Without a number the library can't be told which transfer to end.
    return job ? CallVisa(&VisaCalls::viTerminate, m_hold.session, uint16_t(0), job) : int32_t(kNoErr);
}

// Gives the program the result, without copying the data unless the library may still write to them.
MgErr VisaIO::Finish(VisaTransfer* transfer)
{
    ForgetCleanup(*transfer);
    // The caller's reference keeps the transfer alive, so its fields can still be read after this.
    LetGo(m_hold, transfer);
    m_state->pending = 0;
    m_state->status = transfer->status;
    *m_count = transfer->count;
    if (!m_isRead)
        return kNoErr;
    // When the library has finished, the handles are swapped, and the program's former string is
    // freed with the transfer. Otherwise a copy is needed.
    if (transfer->isOver)
        std::swap(*m_data, *transfer->data.Slot());
    else if (const MgErr err = DSCopyHandle(m_data, transfer->data))
        return err;
    return CutRead(m_data, transfer->count, transfer->limit);
}

// Ends the program's polling without a result: `status` goes to the state, and a read gets a null
// string.
int32_t VisaIO::GiveUp(VisaTransfer* transfer, int32_t status)
{
    ForgetCleanup(*transfer);
    LetGo(m_hold, transfer);
    m_state->pending = 0;
    m_state->status = status;
    return HaveNothing(kNoErr);
}

int32_t VisaIO::ForceEnd(VisaTransfer* transfer)
{
    (void)Terminate(*transfer);
    DBG_REPORT(kDPrintf, "VISA: Async timeout forced");
    // The library may need a moment to report the end of a terminated transfer. If no end comes
    // within kLastWait, the result is given up.
    if (const int32_t status = AwaitEnd(m_hold, *transfer, kLastWait))
        return GiveUp(transfer, status == kVisaAborted ? int32_t(kVisaTimeout) : status);
    const MgErr err = Finish(transfer);
    // The program is told of a time-out rather than of the abort that was made here. Bytes that
    // arrived remain: an aborted read with 12 bytes gives these 12 and kVisaTimeout. A transfer
    // that succeeded with data in the meantime keeps its status.
    if (m_state->status == kVisaAborted || (m_state->status >= 0 && !*m_count))
        m_state->status = kVisaTimeout;
    return err;
}

int32_t VisaIO::Poll()
{
    const VisaTransferPtr transfer = FindOwn();
    // The transfer may have gone with a closed session. Clearing `pending` stops the program from
    // asking again.
    if (!transfer) {
        m_state->pending = 0;
        m_state->status = kVisaAborted;
        return kNoErr;
    }
    m_state->pending = 1;
    const int32_t status = AwaitEnd(m_hold, *transfer, 0);
    if (!status)
        return Finish(transfer);
    // Other errors mean that the queue can't be asked any more, so further polling would be
    // useless. A session closed meanwhile is reported as an abort.
    if (status != kVisaTimeout)
        return GiveUp(transfer, VIsClosed(m_hold) ? int32_t(kVisaAborted) : status);
    // Before the deadline, `pending` stays 1 and the program asks again later.
    return VisaDeadlineHasPassed(m_state->deadline) ? ForceEnd(transfer) : int32_t(kNoErr);
}

int32_t VisaIO::Abort()
{
    const VisaTransferPtr transfer = FindOwn();
    m_state->pending = 0;
    if (!transfer)
        return kNoErr;
    // Anything but 0 means that no end is known yet. After viTerminate it waits briefly, so that
    // the end is taken from the queue now if possible.
    if (AwaitEnd(m_hold, *transfer, 0)) {
        m_state->status = Terminate(*transfer);
        DBG_REPORT(kDPrintf, "VISA: got abort in Read/Write");
        (void)AwaitEnd(m_hold, *transfer, kLastWait);
    }
    ForgetCleanup(*transfer);
    LetGo(m_hold, transfer);
    return kNoErr;
}

// Ends the clump's former transfer. A clump has only one at a time, but may start another without having asked for the end of the last.
void VisaIO::EndFormer()
{
    const VisaTransferPtr former = FindOwn();
    // Only a transfer started with this very state is aborted; one that the clump runs with
    // another state goes on.
    if (former && former->owner == m_state)
        (void)Abort();
    // Clears what Abort stored, which has nothing to do with the new transfer.
    m_state->status = 0;
}

int32_t VisaIO::Run(OrNull<RefObject*> refnum, const TDR& type)
{
    *m_count = 0;
    const VisaIOMode mode = m_state->mode;
    const bool begins = mode == kVisaIOWaits || mode == kVisaIOStarts;
    // Polling and aborting pass a null type, so that they never reopen a closed session.
    const int32_t status = VGetSesnRecord(refnum, begins ? type : GNullTD(), &m_hold);
    if (!begins && (status == kVisaNoLibrary || !refnum))
        m_state->pending = 0;  // otherwise the program would ask forever
    if (status == kVisaNoLibrary || !refnum)
        return status;
    m_state->status = 0;
    if (begins)
        m_state->pending = m_state->deadline = 0;
    // Polls and aborts go on without a session, since the transfer may still be listed and
    // `pending` has to be settled.
    if (begins && status < 0)
        return status;
    if (begins)
        AwaitTransferEnds(*m_hold.record);
    // Both functions are required, even though one call needs only one of them; otherwise a start
    // is carried out as a wait.
    const bool isAsync = gVisaLib.viReadAsync && gVisaLib.viWriteAsync;
    if (begins && !isAsync)
        DBG_REPORT(kDPrintf, "VISA Read/Write operations will be synchronous.");
    int32_t result = kNoErr;
    switch (mode) {
    case kVisaIOWaits: return Wait();
    case kVisaIOStarts: return isAsync ? Start() : Wait();
    case kVisaIOPolls: result = Poll(); break;
    case kVisaIOAborts: result = Abort(); break;
    }
    // An error of the refnum takes precedence over the result of polling or aborting.
    return status < 0 ? status : result;
}

int32_t VisaReadWriteCore(RefObject* refnum, LStrHandle* data, uint32_t maxBytes, OrNull<uint32_t*> count, VisaIOState* state, bool isRead,
                          OrNull<const DSTM*> map, int32_t typeIndex)
{
    uint32_t unused;
    return VisaIO(data, maxBytes, count ? count : &unused, state, isRead).Run(refnum, TypeAt(map, typeIndex));
}

int32_t VisaRead(RefObject* refnum, LStrHandle* data, uint32_t maxBytes, OrNull<uint32_t*> count, VisaIOState* state, OrNull<const DSTM*> map,
                 int32_t typeIndex)
{
    return VisaReadWriteCore(refnum, data, maxBytes, count, state, true, map, typeIndex);
}

int32_t VisaWrite(RefObject* refnum, OrNull<void*> textOrPlace, OrNull<uint32_t*> count, VisaIOState* state, OrNull<const DSTM*> map,
                  int32_t typeIndex)
{
    // The local handle is enough: on a write, the string is only read, never resized or replaced.
    // The 0 passed as the limit isn't used, because the text's length counts.
    auto text = static_cast<LStrHandle>(HandleOrItsPlace(textOrPlace));
    return VisaReadWriteCore(refnum, &text, 0, count, state, false, map, typeIndex);
}
