// Waits for several notifiers at once. All of them are locked until the clump is on each one's list, so that no notification is missed
// between the look and the wait.
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "services/queues/MechFactory.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>
#include <optional>
#include <utility>

// Locks the notifiers of one wait. Only one thread at a time does so: two could lock the same notifiers in different orders, and block each
// other.
class ManyUnits {
public:
    ManyUnits(MechFactory& factory, std::span<const uint32_t> refnums)
    {
        m_places.reserve(refnums.size());
        const ThMutexHolder holder(factory.m_acquireMutex);
        for (const uint32_t refnum : refnums)
            m_places.push_back(factory.LockPlaceOf(refnum));  // a notifier may be listed more than once
    }
    ~ManyUnits()
    {
        for (MechPlace* const place : m_places)
            if (place)
                place->lock.unlock();
    }
    ManyUnits(const ManyUnits&) = delete;
    ManyUnits& operator=(const ManyUnits&) = delete;

    MechUnit* operator[](size_t i) const { return m_places[i] ? m_places[i]->unit.get() : nullptr; }  // null if there is no such refnum
    std::vector<SynchRec*> Readers() const
    {
        std::vector<SynchRec*> lists;
        for (const MechPlace* const place : m_places)
            lists.push_back(&place->unit->readers);
        return lists;
    }

private:
    std::vector<MechPlace*> m_places;
};

namespace {

// Collects the notifications that were found in the array that the program gets.
class Collected {
public:
    Collected(const TDR& type, size_t room) : m_type(ArrayElementOf(type)), m_size(uint32_t(type.DataSize()))
    {
        OrThrow(Set1DArraySizeFromTDR(m_type, &m_array, uint32_t(room)));
    }
    ~Collected()
    {
        (void)Set1DArraySizeFromTDR(m_type, &m_array, 0);
        DSDisposeHandle(m_array);
    }
    Collected(const Collected&) = delete;
    Collected& operator=(const Collected&) = delete;

    uint32_t EltSize() const { return m_size; }
    void* Next() { return *m_array + m_type.AlignDatum(sizeof(int32_t)) + m_count * m_size; }
    void Keep() { m_count++; }
    void GiveTo(UHandle* array)
    {
        OrThrow(Set1DArraySizeFromTDR(m_type, &m_array, m_count));
        std::swap(*array, m_array);
    }

private:
    TDR m_type;
    uint32_t m_size;
    uint32_t m_count = 0;
    UHandle m_array = nullptr;
};

void GiveRefnums(const std::vector<uint32_t>& refnums, OrNull<Int32ArrayHandle*> output)
{
    if (!output)
        return;
    OrThrow(DSSetHandleSizeOrNewHandle(output, uint32_t(sizeof(int32_t) * (1 + refnums.size()))));
    (**output)->count = int32_t(refnums.size());
    std::ranges::copy(refnums, (**output)->elements);
}

uint32_t LastSeen(const ManyWait& wait, uint32_t refnum)
{
    if (!wait.history)
        return wait.last ? *wait.last : 0;
    const auto found = wait.history->find(refnum);
    return found == wait.history->end() ? 0 : found->second;
}

}  // namespace

// Looks once at all notifiers, and keeps what it finds.
class MechFactory::ManyFetch {
public:
    ManyFetch(MechFactory& factory, const MechCall& call, const ManyWait& wait) : m_factory(factory), m_call(call), m_wait(wait)
    {
        if (wait.notifications)
            m_notifications.emplace(wait.type, wait.refnums.size());
        call.record->sequence = wait.last ? *wait.last : 0;
    }

    void Look(uint32_t refnum, MechUnit* unit);
    MgErr Finish();  // returns 0 if there was no notification

private:
    MgErr Fetch(MechUnit* unit, uint32_t* last);

    MechFactory& m_factory;
    const MechCall& m_call;
    const ManyWait& m_wait;
    std::optional<Collected> m_notifications;
    std::vector<uint32_t> m_delivered, m_failed;
    SeqCountMap m_seen;
    MgErr m_err = kNoErr;
};

MgErr MechFactory::ManyFetch::Fetch(MechUnit* unit, uint32_t* last)
{
    if (!unit)
        return kArgErr;
    if (const MgErr err = m_factory.CheckContext(*unit, ContextOf(m_call.clump), "FetchTopSECURE"))
        return err;
    if (m_notifications && m_notifications->EltSize() != unit->buffer.Type().Size())
        return kArgErr;  // the array can't hold notifications of another type
    return m_factory.FetchTop(*unit, m_call, m_notifications ? m_notifications->Next() : nullptr, {m_wait.ignorePrevious, last});
}

void MechFactory::ManyFetch::Look(uint32_t refnum, MechUnit* unit)
{
    uint32_t last = LastSeen(m_wait, refnum);
    const MgErr err = Fetch(unit, &last);
    if (!err) {
        m_call.record->key = refnum;
        return;
    }
    if (err != kCompletedErr) {
        m_failed.push_back(refnum);
        m_err = err;
        return;
    }
    m_delivered.push_back(refnum);
    m_seen[refnum] = last;
    if (uint32_t& newest = m_call.record->sequence; !newest || MillisecCmp(last, newest) > 0)
        newest = last;
    if (m_notifications)
        m_notifications->Keep();
}

MgErr MechFactory::ManyFetch::Finish()
{
    GiveRefnums(m_err ? m_failed : m_delivered, m_wait.refnumsOut);
    if (!m_err && m_delivered.empty())
        return kNoErr;
    m_call.record->state = kRelaunched;  // the record isn't waiting
    if (m_err)
        return m_err;
    if (m_notifications)
        m_notifications->GiveTo(m_wait.notifications);
    if (m_wait.history)
        for (const auto& [refnum, last] : m_seen)
            (*m_wait.history)[refnum] = last;
    if (m_wait.last)
        *m_wait.last = m_call.record->sequence;
    return kCompletedErr;
}

MgErr MechFactory::WaitForMany(const MechCall& call, const ManyWait& wait)
{
    if (wait.refnums.empty())
        return kArgErr;  // nothing would end the wait, not even its time-out
    ManyFetch fetch(*this, call, wait);
    const ManyUnits units(*this, wait.refnums);
    for (size_t i = 0; i < wait.refnums.size(); i++)
        fetch.Look(wait.refnums[i], units[i]);
    const MgErr err = fetch.Finish();
    return err ? err : WaitIn(units.Readers(), call);
}
