/*
 * Holds values in records that move between a list of free and a list of used ones, with a cookie
 * jar that leads from refnum to record. A record is counted by its users: the live reference, the
 * cleanup routine, and whoever called Use or has the value locked. Delete ends the reference at
 * once, but the record is recycled only when the last user calls Done. The lists and counts are
 * guarded by m_lock, while waiting for a value goes through the record's access.
 */
#include "services/references/VarStore.h"
#include "exec/cleanup/CleanupTable.h"
#include <algorithm>

static void DeleteForgotten(void* record)
{
    // Uses `number`, which outlasts a deletion, where `refnum` is already 0. Done then gives up
    // the use that Keep counted for this routine.
    auto* const forgotten = static_cast<VarValue*>(record);
    std::unique_ptr<JqVariant> value;
    (void)forgotten->store->Delete(forgotten->number, &value);
    forgotten->store->Done(forgotten);
}

static bool AddRecord(std::list<VarValue>* records)
{
    VarValue& record = records->emplace_back();
    record.access.reset(NewDefaultUnitAccessRecord());
    // Stays valid when the record is spliced into another list, so Done can move it without a
    // search.
    record.place = std::prev(records->end());
    if (record.access)
        return true;
    records->pop_back();
    return false;
}

std::unique_ptr<VarStore> VarStore::New()
{
    constexpr int32_t kFirstRecords = 16;
    std::unique_ptr<VarStore> store(new VarStore);
    if (store->m_jar.Create())
        return nullptr;
    for (int32_t i = 0; i < kFirstRecords; i++)
        if (!AddRecord(&store->m_free))
            return nullptr;
    return store;
}

VarStore::~VarStore()
{
    for (VarValue& value : m_used)
        if (value.refnum)
            (void)RTSetCleanupProc(DeleteForgotten, &value, kCleanupRemove);
    (void)m_jar.Dispose();
}

std::list<VarValue>::iterator VarStore::TakeFree()
{
    if (m_free.empty() && !AddRecord(&m_free))
        throw std::bad_alloc();
    // Splicing doesn't move the record in memory, so its address can serve as cookie data and
    // cleanup argument. The caller holds m_lock.
    m_used.splice(m_used.end(), m_free, m_free.begin());
    return std::prev(m_used.end());
}

uint32_t VarStore::Keep(std::unique_ptr<JqVariant> value)
{
    std::list<VarValue>::iterator record;
    {
        const std::lock_guard lock(m_lock);
        record = TakeFree();
        record->refnum = m_jar.NewCookie(&*record);
        if (!record->refnum) {
            m_free.splice(m_free.end(), m_used, record);
            return 0;
        }
        record->value = std::move(value);
        record->store = this;
        record->number = record->refnum;
        // One for the reference, given up by Delete, and one for the cleanup routine, given up
        // when that is removed, has run, or can't be registered.
        record->users = 2;
        record->locks = 0;
    }
    const uint32_t refnum = record->number;
    SetUnitAccessAvailable(record->access.get(), true);
    if (!RTSetCleanupProc(DeleteForgotten, &*record, kCleanupOnIdle))
        Done(&*record);
    return refnum;
}

VarStore::Deletion VarStore::Delete(uint32_t refnum, std::unique_ptr<JqVariant>* value)
{
    VarValue* record = nullptr;
    Deletion deletion = kDeleted;
    {
        const std::lock_guard lock(m_lock);
        if (m_jar.DisposeCookie(refnum, &record))
            return kNotLive;
        record->refnum = 0;
        // The clump that has the lock goes on using the value, which is destroyed with the last
        // Done.
        if (record->locks)
            deletion = kDeletedInUse;
        else
            *value = std::move(record->value);
    }
    // If there is no routine to remove, the program is just ending and about to call DeleteForgotten.
    if (RTSetCleanupProc(DeleteForgotten, record, kCleanupRemove))
        Done(record);
    // Must come before the last Done, after which the record may already serve another value.
    SetUnitAccessAvailable(record->access.get(), false);
    Done(record);
    return deletion;
}

MgErr VarStore::GetType(uint32_t refnum, TDR* type)
{
    const std::lock_guard lock(m_lock);  // another thread may delete the value
    VarValue* record = nullptr;
    if (const MgErr err = m_jar.GetCookieInfo(refnum, &record))
        return err;
    *type = record->value->GetType();
    return kNoErr;
}

VarValue* VarStore::Use(uint32_t refnum)
{
    const std::lock_guard lock(m_lock);
    VarValue* record = nullptr;
    if (m_jar.GetCookieInfo(refnum, &record))
        return nullptr;
    record->users++;
    return record;
}

void VarStore::Done(VarValue* value)
{
    // Destroyed after the lock is released: deleting the last value of a class may unload the class.
    std::unique_ptr<JqVariant> unused;
    const std::lock_guard lock(m_lock);
    if (--value->users)
        return;
    unused = std::move(value->value);
    value->number = 0;
    m_free.splice(m_free.end(), m_used, value->place);
}

bool VarStore::Lock(VarValue* value, const QElement* clump)
{
    const std::lock_guard lock(m_lock);
    // The reference may have been deleted since Use, or the access may have passed to another
    // clump.
    if (!value->refnum || value->access->holder != clump)
        return false;
    // Counts repeated locks by one clump; the access is released with the last of them.
    value->locks++;
    value->locker = clump;
    return true;
}

VarValue* VarStore::TakeLock(uint32_t refnum, const QElement* clump)
{
    const std::lock_guard lock(m_lock);
    VarValue* record = nullptr;
    if (m_jar.GetCookieInfo(refnum, &record)) {
        // A value that was deleted while locked has no cookie any more, but its record still has
        // the number: after refnum 5 is deleted, refnum is 0 and number is 5.
        const auto deleted = std::ranges::find_if(m_used, [=](const VarValue& one) { return one.locks && one.number == refnum; });
        record = deleted == m_used.end() ? nullptr : &*deleted;
    }
    if (!record || !record->locks || record->locker != clump)
        return nullptr;
    record->locks--;
    return record;
}

void VarStore::Unlock(uint32_t refnum, QElement* clump)
{
    VarValue* const value = TakeLock(refnum, clump);
    if (!value)
        return;
    if (!value->locks)
        (void)UnitAccess(value->access.get(), clump, kUnitAccessRelease);
    // Ends the use that the lock call began with Use and kept while it held the value.
    Done(value);
}
