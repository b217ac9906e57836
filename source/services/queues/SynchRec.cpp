#include "services/queues/SynchRec.h"
#include "core/JQExcept.h"
#include "exec/systems/ExecQ.h"
#include <algorithm>
#include <utility>

// kHasAll: the clump has got its element. kHasToComeBack: a writer was only told that there is room. Its time-out routine remains active,
// so that the next writer is woken if this one's clump is stopped before it uses the room.
enum WakeKind : bool { kHasAll, kHasToComeBack };

// Wakes the record's clump, unless `fill` returns false: then the clump continues to wait. Once the clump runs, the record belongs to it
// again.
template <class Fill> static bool Wake(RelaunchData* record, Fill fill, WakeKind kind = kHasAll)
{
    ThMutexAcquire(record->lock);
    if (record->state == kRelaunched || !fill(record)) {
        ThMutexRelease(record->lock);
        return false;
    }
    record->state = kRelaunched;
    (void)CancelOccurAtTime(record->occurrence);
    if (kind == kHasAll)
        (void)CancelOnOccur(record->handler);
    QElement* const clump = std::exchange(record->clump, nullptr);
    ThMutexRelease(record->lock);
    if (clump)
        EnQRunQ(clump);
    return true;
}

static std::span<const uint32_t> KeysOf(const RelaunchData* record)
{
    if (!record->keys)
        return {};
    return {reinterpret_cast<const uint32_t*>((*record->keys)->elements), size_t(std::max((*record->keys)->count, 0))};
}

static bool Contains(std::span<const uint32_t> refnums, uint32_t refnum) { return std::ranges::find(refnums, refnum) != refnums.end(); }

static bool WaitsThrough(const RelaunchData* record, uint32_t refnum)
{
    return record->keys ? Contains(KeysOf(record), refnum) : record->key == refnum;
}

SynchRec::SynchRec()
{
    if (const MgErr err = ThMutexCreate(&m_lock, "list of waiters"))
        throw JQExcept(err, "Failed ThMutexCreate in SynchRec", __FILE__, __LINE__);
}

SynchRec::~SynchRec()
{
    WakeAll(1, m_abandonValue, false);
    ThMutexDestroy(m_lock);
}

SynchRec::Iterator SynchRec::Find(uint32_t occurrence)
{
    return std::find_if(First(), m_waiters.end(), [=](const Waiter& waiter) { return waiter.occurrence == occurrence; });
}

void SynchRec::Erase(Iterator waiter)
{
    if (waiter == First())
        m_first++;
    else
        m_waiters.erase(waiter);
    Recount();
}

void SynchRec::Recount()
{
    if (m_first == m_waiters.size()) {
        m_waiters.clear();
        m_first = 0;
    }
    m_count.store(int32_t(m_waiters.size() - m_first), std::memory_order_relaxed);
}

void SynchRec::AddWaiter(RelaunchData* record)
{
    const ThMutexHolder holder(m_lock);
    if (Find(record->occurrence) != m_waiters.end())
        return;
    if (m_first > m_waiters.size() / 2) {  // erases used entries: a list that is never empty would grow without limit
        m_waiters.erase(m_waiters.begin(), First());
        m_first = 0;
    }
    m_waiters.push_back({record->occurrence, record});
    Recount();
}

template <class Fill> MgErr SynchRec::WakeUntilConsumed(Fill fillRecord, bool comesBack)  // under the lock
{
    while (First() != m_waiters.end()) {
        const Waiter waiter = *First();
        const LiveRecord live(waiter.occurrence);
        bool consumes = false;
        MgErr err = kNoErr;
        const bool woken = live && Wake(
            waiter.record,
            [&](RelaunchData* waiting) {
                consumes = !waiting->preview;
                err = fillRecord(waiting);
                return !err;
            },
            comesBack ? kHasToComeBack : kHasAll);
        if (err)
            return err;
        Erase(First());
        if (woken && consumes)
            return kCompletedErr;
    }
    return kNoErr;
}

int32_t SynchRec::LetNextIn(uint32_t refnum)
{
    const ThMutexHolder holder(m_lock);
    const auto letIn = [=](RelaunchData* waiting) {
        waiting->key = refnum;
        waiting->sequence = kLetIn;
        return kNoErr;
    };
    return WakeUntilConsumed(letIn, true) == kCompletedErr;
}

static bool TakesTheElement(uint32_t occurrence, RelaunchData* record)
{
    const LiveRecord live(occurrence);
    if (!live)
        return false;
    const ThMutexHolder holder(record->lock);
    return record->state == kWaiting && !record->preview;
}

// Copies the element for all waiters that will be woken, except the first: that one gets its copy when it is woken.
MgErr SynchRec::CopyAhead(const ElementType& type, const void* datum, Copies* copies)
{
    return CodeOf([&]() -> MgErr {
        for (Iterator waiter = First(); waiter != m_waiters.end() && !TakesTheElement(waiter->occurrence, waiter->record); ++waiter) {
            if (waiter == First())
                continue;
            TempDatum& copy = (*copies)[waiter->occurrence];
            copy.Init(type.Td());
            if (const MgErr err = copy.GetData() ? type.Copy(datum, copy.GetData()) : kMemErr)
                return err;
        }
        return kNoErr;
    });
}

MgErr SynchRec::GiveToNext(const ElementType& type, void* datumInOut, uint32_t sequence, uint32_t ownRefnum, std::span<const uint32_t> refnums)
{
    const ThMutexHolder holder(m_lock);
    Copies copies;
    if (WaiterCount() > 1 && type.HoldsMemory())
        if (const MgErr err = CopyAhead(type, datumInOut, &copies))
            return err;
    return WakeUntilConsumed([&](RelaunchData* waiting) -> MgErr {
        if (waiting->destination && waiting->preview) {
            if (const auto copy = copies.find(waiting->occurrence); copy != copies.end())
                type.Swap(copy->second.GetData(), waiting->destination);
            else if (const MgErr err = type.Copy(datumInOut, waiting->destination))
                return err;
        }
        const auto named = std::ranges::find_if(refnums, [&](uint32_t refnum) { return Contains(KeysOf(waiting), refnum); });
        waiting->key = named == refnums.end() ? ownRefnum : *named;
        waiting->sequence = sequence;
        if (waiting->destination && !waiting->preview)
            type.Swap(datumInOut, waiting->destination);
        return kNoErr;
    }, false);
}

static bool WaitsForOthers(RelaunchData* record, uint32_t refnum)
{
    const ThMutexHolder holder(record->lock);
    return record->state == kWaiting && !WaitsThrough(record, refnum);
}

void SynchRec::WakeAll(Bool32 hasGone, uint32_t refnum, bool onlyMatching)
{
    const ThMutexHolder holder(m_lock);
    const auto leaves = [=](const Waiter& waiter) {
        const LiveRecord live(waiter.occurrence);
        if (!live)
            return true;
        if (onlyMatching && WaitsForOthers(waiter.record, refnum))
            return false;
        Wake(waiter.record, [=](RelaunchData* waiting) {
            waiting->unsatisfied = waiting->invalidated = hasGone;
            waiting->key = refnum;
            return true;
        });
        return true;
    };
    m_waiters.erase(std::remove_if(First(), m_waiters.end(), leaves), m_waiters.end());
    Recount();
}

int32_t SynchRec::TimeOutWaiter(uint32_t occurrence, uint32_t refnum)
{
    const ThMutexHolder holder(m_lock);
    const Iterator found = Find(occurrence);
    if (found == m_waiters.end())
        return 0;
    RelaunchData* const record = found->record;
    Erase(found);
    const LiveRecord live(occurrence);
    return live && Wake(record, [=](RelaunchData* waiting) {
        waiting->unsatisfied = 1;
        waiting->key = refnum;
        return true;
    });
}

void SynchRec::RemoveWaiter(uint32_t occurrence)
{
    const ThMutexHolder holder(m_lock);
    if (const Iterator found = Find(occurrence); found != m_waiters.end())
        Erase(found);
}
