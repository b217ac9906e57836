/*
 * Creates, finds and ends units, and keeps the tables that lead to them from names and refnums. A
 * refnum is a cookie for a MechPlace, which holds the unit; several refnums can share one unit,
 * and it lives until the last of them is released. ObtainMech and ReleaseMech change the tables
 * under the factory's mutex, while GetStatusOfMech reaches its unit through LockPlaceOf and needs
 * only the lock of the place. Places outlive their units and are reused, so a thread can still
 * lock one whose unit has just ended.
 */
#include "services/queues/MechFactory.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/memory/LettingGo.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <mutex>
#include <utility>

static void CreateMutex(ThMutex* mutex, OrNull<const char*> name, OrNull<const char*> failure)
{
    if (const MgErr err = ThMutexCreate(mutex, name))
        throw JQExcept(err, failure, __FILE__, __LINE__);
}

MechFactory::MechFactory(CleanupProc release, OrNull<uint32_t*> sequenceCounterToKeep) : m_release(release), m_sequenceCounter(sequenceCounterToKeep)
{
    if (const MgErr err = m_jar.Create())
        throw JQExcept(err, "Failed create main jar1 in MechFactory", __FILE__, __LINE__);
    CreateMutex(&m_mutex, "MechFactory", "Failed mutex create in constructor in MechFactory");
}

MechFactory::~MechFactory()
{
    // The units are released while the jar and the mutexes still exist, because ReleaseMech uses
    // both. Its null clump skips the comparison of contexts.
    CookieList refnums;
    (void)m_jar.GetCookieList(refnums);  // without memory the list is empty, and the units end without being released
    for (int32_t i = 0; i < refnums.Count(); i++)
        // Fails for refnums that were released together with an earlier one.
        (void)ReleaseMech(nullptr, refnums.At(i), false, GNullTD(), nullptr, nullptr);
    m_jar.Dispose();
    m_places.clear();
    for (const ThMutex mutex : {m_mutex, m_wakeMutex, m_acquireMutex})
        ThMutexDestroy(mutex);
}

std::unique_ptr<MechUnit> QueueMechFactory::BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity, int32_t limitOrNone,
                                                          const TDR& elementType, bool lossy)
{
    // Refused here, as CircularJQDataBuffer would turn a limit of 0 into no limit.
    if (!limitOrNone)
        throw JQExcept(kZeroLengthErr, "cannot have zero length queue", __FILE__, __LINE__);
    return std::make_unique<QueueUnit>(context, nameOrNone, capacity, limitOrNone, elementType, lossy);
}

NotifierMechFactory::NotifierMechFactory(CleanupProc release, OrNull<uint32_t*> sequenceCounterToKeep) : MechFactory(release, sequenceCounterToKeep)
{
    // If the second call throws, the base class is already complete, so its destructor runs and
    // destroys the mutexes.
    CreateMutex(&m_wakeMutex, "mIGetToWakeSleepingWaitNodesMutex", "Failed to create mIGetToWakeSleepingWaitNodesMutex");
    CreateMutex(&m_acquireMutex, "mIGetToAcquireUnitsMutex", "Failed to create mIGetToAcquireUnitsMutex");
}

std::unique_ptr<MechUnit> NotifierMechFactory::BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity,
                                                             int32_t limitOrNone, const TDR& elementType, bool lossy)
{
    return std::make_unique<NotifierUnit>(context, nameOrNone, capacity, limitOrNone, elementType, lossy);
}

// -- Units by their refnums

MechPlace* MechFactory::PlaceOf(uint32_t refnum) const
{
    MechPlace* place;
    return m_jar.GetCookieInfo(refnum, &place) ? nullptr : place;
}

MechPlace* MechFactory::LockPlaceOf(uint32_t refnum)
{
    MechPlace* const place = PlaceOf(refnum);
    if (!place)
        return nullptr;
    place->lock.lock();
    // Between lookup and lock, another thread may have released the refnum, and the place may even
    // serve a new unit. For a unit's first refnum the comparison is enough, as TakeRefnums clears
    // firstRefnum under this lock; others are looked up in the jar again.
    if (place->firstRefnum == refnum || IsLive(refnum))
        return place;
    place->lock.unlock();  // the unit was deleted meanwhile
    return nullptr;
}

MechPlace* MechFactory::FreePlace()
{
    if (m_freePlaces.empty()) {
        m_places.push_back(std::make_unique<MechPlace>());
        m_freePlaces.reserve(m_places.capacity());  // so that releasing a unit needs no memory
        m_freePlaces.push_back(m_places.back().get());
    }
    // The place stays on the list until Make has succeeded, so a failure there doesn't lose it.
    return m_freePlaces.back();
}

MgErr MechFactory::ReportContext(OrNull<const JQContext*> context, const char* caller) const
{
    if (!context)
        DBG_REPORT(kDWarn, "NULL context in MechFactory::" << caller);
    return GetCtxtError();
}

// -- Obtaining

uint32_t MechFactory::AddRefnum(MechPlace* place)
{
    const std::lock_guard holder(place->lock);
    std::vector<uint32_t>& refnums = place->unit->refnums;
    // The entry is added before the cookie exists, because the vector may need memory. Once the
    // cookie is made, nothing can fail and leave it without an entry.
    refnums.push_back(0);
    const uint32_t refnum = m_jar.NewCookie(place);
    if (!refnum) {
        refnums.pop_back();
        throw JQExcept(kMemErr, "Failed create cookie1 in MechFactory", __FILE__, __LINE__);
    }
    if (refnums.size() == 1)
        place->firstRefnum = refnum;
    return refnums.back() = refnum;
}

MgErr MechFactory::Find(const Name& nameOrNone, const TDR& type, uint32_t* refnum)
{
    // A unit without a name is never found, so with `create` each such request makes a new one.
    const auto found = nameOrNone.second.empty() ? m_names.end() : m_names.find(nameOrNone);
    if (found == m_names.end())
        return kNoSuchNameErr;
    if (type.CmpTD(found->second->unit->buffer.Type().Td(), 0))
        return kTypeDiffersErr;
    *refnum = AddRefnum(found->second);
    return kNoErr;
}

void MechFactory::Make(const Name& nameOrNone, const TDR& type, uint32_t* refnum, int32_t limitOrNone, bool lossy)
{
    constexpr int32_t kUsualSpace = 16;
    MechPlace* const place = FreePlace();
    // With a limit of 5 the unit is built with a capacity of 5; without a limit it is 16.
    place->unit = BuildMechType(nameOrNone.first, nameOrNone.second, limitOrNone > 0 ? limitOrNone : kUsualSpace, limitOrNone, type, lossy);
    try {
        if (!nameOrNone.second.empty())
            m_names[nameOrNone] = place;
        *refnum = AddRefnum(place);
    } catch (...) {
        // This can't remove another unit's name: Find has just missed the name under the same
        // mutex, and empty names are never entered.
        m_names.erase(nameOrNone);
        place->unit.reset();
        throw;
    }
    m_freePlaces.pop_back();
}

MgErr MechFactory::ObtainMech(OrNull<QElement*> clump, OrNull<LStrHandle> name, const TDR& type, bool create, OrNull<uint8_t*> isNew,
                              uint32_t* refnum, int32_t limitOrNone, bool lossy)
{
    if (isNew)
        *isNew = 0;
    if (!refnum)
        return kArgErr;
    *refnum = 0;
    if (!type)
        return kFailureErr;
    const MgErr err = CodeOf([&] {
        const std::string_view text(LHStrLen(name) > 0 ? reinterpret_cast<const char*>(LHStrBuf(name)) : "", size_t(std::max(LHStrLen(name), 0)));
        // The context is part of the key, so equal names in two application contexts stand for two
        // units.
        const Name key(ContextOf(clump), text);
        // Held from the search to the creation, so that two threads can't both create a unit of
        // the same name.
        const ThMutexHolder holder(m_mutex);
        const MgErr notFound = Find(key, type, refnum);
        if (notFound != kNoSuchNameErr || !create)
            return notFound;
        Make(key, type, refnum, limitOrNone, lossy);
        if (isNew)
            *isNew = 1;
        return kNoErr;
    });
    if (!err && clump)
        RTSetCleanupProc(m_release, AsArgument(*refnum), kCleanupOnIdle);
    return err;
}

// -- Releasing

// Removes the refnums of the unit that are to end, so that no thread finds the unit through them.
std::vector<uint32_t> MechFactory::TakeRefnums(MechPlace* place, uint32_t refnum, bool force)
{
    MechUnit* const unit = place->unit.get();
    std::vector<uint32_t> taken{refnum};
    if (force || place->firstRefnum == refnum)
        place->firstRefnum = 0;
    // The swap leaves {refnum} in the unit, hence the clear() below. If 8 is released from 5, 8
    // and 9, `force` takes all three, otherwise only 8 goes.
    if (force)
        taken.swap(unit->refnums);
    else
        std::erase(unit->refnums, refnum);
    for (const uint32_t each : taken)
        m_jar.DisposeCookie(each);
    if (force)
        unit->refnums.clear();
    return taken;
}

void MechFactory::WakeWaiters(MechUnit* unit, uint32_t refnum, bool onlyMatching)
{
    unit->writers.WakeAll(1, refnum, onlyMatching);
    const ThMutexHolder holder(m_wakeMutex);
    unit->readers.WakeAll(1, refnum, onlyMatching);
}

MgErr MechFactory::ReleaseMech(OrNull<const QElement*> clump, uint32_t refnum, bool force, const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue,
                               OrNull<LStrHandle*> name)
{
    const LettingGo reserve;
    JQContext* const context = ContextOf(clump);
    std::vector<uint32_t> taken;
    std::unique_ptr<MechUnit> ended;
    const MgErr err = CodeOf([&] {
        const ThMutexHolder holder(m_mutex);
        MechPlace* const place = PlaceOf(refnum);
        if (!place)
            return kArgErr;
        MechUnit* const unit = place->unit.get();  // the unit exists as long as its lock is held
        if (context && context != unit->context)
            return GetCtxtError();
        // Copying the name can throw, so it is done before anything changes.
        const Name key(unit->context, unit->name);
        const std::lock_guard unitHolder(place->lock);
        taken = TakeRefnums(place, refnum, force);
        const MgErr nameErr = name ? ConvertStdStringToLStr(unit->name, name) : kNoErr;
        const bool livesOn = !unit->refnums.empty();
        if (!livesOn) {
            m_names.erase(key);
            unit->readers.SetAbandonValue(refnum);
            unit->writers.SetAbandonValue(refnum);
            // Moved out rather than deleted, because `unit` is still used below; it is destroyed
            // after the lambda has given up its locks. The place can't be reused before that, as
            // m_mutex is still held.
            ended = std::move(place->unit);
            m_freePlaces.push_back(place);
        }
        const MgErr dataErr = !livesOn || arrayOrValue ? unit->GetAll(arrayTypeOrNone, arrayOrValue, livesOn) : kNoErr;
        WakeWaiters(unit, refnum, livesOn);
        // These errors don't undo the release: the refnums in `taken` are closed, and their
        // cleanup entries are removed below.
        return dataErr ? dataErr : nameErr;
    });
    ended.reset();
    for (const uint32_t each : taken)
        RTSetCleanupProc(m_release, AsArgument(each), kCleanupRemove);
    return err;
}

MgErr MechFactory::GetStatusOfMech(OrNull<JQContext*> context, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<MechStatus*> status,
                                   const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool returnElements)
{
    const HeldUnit unit(*this, refnum);
    if (!unit)
        return kArgErr;
    // Unlike in ReleaseMech, a null context matches only units that were created without one.
    if (const MgErr err = CheckContext(*unit, context, "GetStatusOfMech"))
        return err;
    // Filled before the name and the array, so the caller has these numbers even if one of those
    // fails.
    if (status)
        *status = {unit->readers.WaiterCount(), unit->writers.WaiterCount(), unit->buffer.Count(), unit->buffer.Maximum()};
    const MgErr nameErr = name ? ConvertStdStringToLStr(unit->name, name) : kNoErr;
    if (nameErr || !arrayOrValue)
        return nameErr;
    return returnElements ? unit->GetAll(arrayTypeOrNone, arrayOrValue, true) : unit->buffer.EmptyArray(static_cast<UHandle*>(arrayOrValue));
}
