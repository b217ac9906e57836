// A factory creates and finds the queues of all programs, or their notifiers, and carries out the operations on their
// refnums. A queue passes each element to one reader; a notifier shows its latest notification to all. In this file, "unit"
// means one queue or notifier.
//
// Any thread may call everything here. A clump that has to wait is put on a list of the unit, and its thread continues with
// other work. Locks are taken in this order: the factory's, a unit's, the factory's wake lock, a list of waiters, a clump's
// record.
#pragma once
#include "core/lists/CookieJar.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "services/queues/MechUnit.h"
#include <map>
#include <memory>

constexpr int32_t kAtBack = 2;            // position of an element in a queue; all other positions mean the front

// The clump that calls, the refnum it uses, and how long it can wait.
struct MechCall {
    QElement* clump;  // null if the caller is not a program
    uint32_t refnum;  // 0 if a ManyWait lists the refnums
    RelaunchData* record = nullptr;       // null if the caller can't wait
    int32_t timeout = -1;                 // in milliseconds; negative means no time-out
};

// Which notifications a waiting clump has already seen.
struct SeenNotification {
    bool ignorePrevious = false;          // waits for the next notification even if there is an unseen one
    uint32_t* last = nullptr;             // number of the last notification seen, 0 if none; null accepts any notification
};

struct SeqCountMap : std::map<uint32_t, uint32_t> {  // by refnum: the number of the last notification seen
    size_t crowded = 16;                             // at this size, closed refnums are removed
};

// A wait for the next notification of any of several notifiers. Each output may be null. While the clump waits, outputs
// aren't set.
struct ManyWait {
    std::span<const uint32_t> refnums;
    TDR type;                             // of the notifications
    UHandle* notifications;               // receives all unseen notifications
    Int32ArrayHandle* refnumsOut;         // receives their refnums; after an error, the refnums that caused it
    bool ignorePrevious;
    uint32_t* last;                       // as in SeenNotification, for all notifiers together; or else
    SeqCountMap* history;                 // for each notifier separately
};

struct MechStatus {
    int32_t pendingRemove = 0, pendingInsert = 0, count = 0, maxSize = -1;
};

class MechFactory {
public:
    MechFactory(CleanupProc release, OrNull<uint32_t*> sequenceCounterToKeep);  // throws JQExcept
    virtual ~MechFactory();                                       // ends the wait of all clumps, and deletes the units
    MechFactory(const MechFactory&) = delete;
    MechFactory& operator=(const MechFactory&) = delete;

    // Creates a queue or notifier. Throws JQExcept or std::bad_alloc.
    virtual std::unique_ptr<MechUnit> BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity, int32_t limitOrNone,
                                                    const TDR& elementType, bool lossy) = 0;
    virtual MgErr GetCtxtError() const = 0;

    // Opens or creates a unit, and returns a refnum for it. The refnum is closed when the program that obtained it ends.
    // After an error *refnum is 0. isNew may be null.
    [[nodiscard]] MgErr ObtainMech(OrNull<QElement*> clump, OrNull<LStrHandle> name, const TDR& type, bool create, OrNull<uint8_t*> isNew,
                                   uint32_t* refnum, int32_t limitOrNone, bool lossy);
    // Closes the refnum, or with `force` all refnums of the unit. Without refnums the unit is deleted. Outputs may be null.
    // arrayOrValue receives the remaining elements of a queue as an array, or the value of a notifier; they are copies if
    // the unit still exists.
    MgErr ReleaseMech(OrNull<const QElement*> clump, uint32_t refnum, bool force, const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue,
                      OrNull<LStrHandle*> name);
    // Reads the state of a unit. returnElements may be false only for queues; the array is then emptied.
    [[nodiscard]] MgErr GetStatusOfMech(OrNull<JQContext*> context, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<MechStatus*> status,
                                        const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool returnElements = true);

    // InsertMech, FetchMech and WaitForMany return kCompletedErr when they are done, 0 if the clump has to wait, or an
    // error, after which nothing has changed. As soon as the clump waits, it may already run again on another thread, so the
    // caller must not use its record, destination or pointers any more.
    // In a queue, `position` kAtBack adds the element at the back, any other number at the front.
    [[nodiscard]] MgErr InsertMech(const MechCall& call, int32_t position, void* datumInOut, OrNull<uint8_t*> overflow);
    // `call` must have a record.
    [[nodiscard]] MgErr FetchMech(const MechCall& call, OrNull<void*> destinationToKeep, const SeenNotification& seen);
    [[nodiscard]] MgErr WaitForMany(const MechCall& call, const ManyWait& wait);  // `call` must have a record, `wait` refnums

    [[nodiscard]] MgErr FlushMech(OrNull<const QElement*> clump, uint32_t refnum, const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue);
    // Ends a wait whose time is up. Returns kArgErr if the refnum doesn't exist.
    MgErr TimeOut(uint32_t refnum, SynchRec MechUnit::*list, uint32_t occurrence);
    bool IsLive(uint32_t refnum) const { return m_jar.IsACookie(refnum); }

private:
    friend class HeldUnit;
    friend class ManyUnits;
    class ManyFetch;
    using Name = std::pair<JQContext*, std::string>;

    MechPlace* PlaceOf(uint32_t refnum) const;  // null if the refnum doesn't exist
    MechPlace* LockPlaceOf(uint32_t refnum);    // also locks the place, which keeps the refnum alive; null if it doesn't exist
    MechPlace* FreePlace();
    MgErr Find(const Name& nameOrNone, const TDR& type, uint32_t* refnum);
    void Make(const Name& nameOrNone, const TDR& type, uint32_t* refnum, int32_t limitOrNone, bool lossy);
    uint32_t AddRefnum(MechPlace* place);
    std::vector<uint32_t> TakeRefnums(MechPlace* place, uint32_t refnum, bool force);
    void WakeWaiters(MechUnit* unit, uint32_t refnum, bool onlyMatching);
    MgErr CheckContext(const MechUnit& unit, OrNull<const JQContext*> context, const char* caller) const
    {
        return context == unit.context ? kNoErr : ReportContext(context, caller);
    }
    MgErr ReportContext(OrNull<const JQContext*> context, const char* caller) const;
    MgErr Publish(MechUnit& unit, uint32_t refnum, void* notificationInOut);
    MgErr FetchTop(MechUnit& unit, const MechCall& call, OrNull<void*> destination, const SeenNotification& seen);

    ThMutex m_mutex = nullptr;      // guards the names, and obtaining and releasing
    CookieJar<MechPlace*> m_jar;
    std::vector<std::unique_ptr<MechPlace>> m_places;
    std::vector<MechPlace*> m_freePlaces;
    std::map<Name, MechPlace*> m_names;
    const CleanupProc m_release;

protected:
    uint32_t* const m_sequenceCounter;    // of notifications; null for queues
    ThMutex m_wakeMutex = nullptr;        // this and m_acquireMutex are null for queues
    ThMutex m_acquireMutex = nullptr;
};

class QueueMechFactory final : public MechFactory {
public:
    explicit QueueMechFactory(CleanupProc release) : MechFactory(release, nullptr) {}
    std::unique_ptr<MechUnit> BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity, int32_t limitOrNone,
                                            const TDR& elementType, bool lossy) override;
    MgErr GetCtxtError() const override { return kQueueContextErr; }
};

class NotifierMechFactory final : public MechFactory {
public:
    NotifierMechFactory(CleanupProc release, OrNull<uint32_t*> sequenceCounterToKeep);
    std::unique_ptr<MechUnit> BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity, int32_t limitOrNone,
                                            const TDR& elementType, bool lossy) override;
    MgErr GetCtxtError() const override { return kNotifierContextErr; }
};

// Locks a unit for one operation, which also keeps it alive. Converts to false if the refnum doesn't exist.
class HeldUnit {
public:
    HeldUnit(MechFactory& factory, uint32_t refnum) : m_place(factory.LockPlaceOf(refnum)) {}
    ~HeldUnit()
    {
        if (m_place)
            m_place->lock.unlock();
    }
    HeldUnit(const HeldUnit&) = delete;
    HeldUnit& operator=(const HeldUnit&) = delete;

    explicit operator bool() const { return m_place; }
    MechUnit& operator*() const { return *m_place->unit; }
    MechUnit* operator->() const { return m_place->unit.get(); }

private:
    MechPlace* const m_place;
};

// The application context of the clump's unit; null if clump is null.
inline JQContext* ContextOf(OrNull<const QElement*> clump) { return clump && clump->dataSpace ? DSGetKQContext(clump->dataSpace) : nullptr; }

// Adds the clump to each list and suspends it. Call with the lists' units locked, so that no other thread wakes the clump
// before it is suspended.
[[nodiscard]] MgErr WaitIn(std::span<SynchRec* const> lists, const MechCall& call);

// Suspends the clump until the occurrence is set or the time-out passes, and returns 0. Returns kCompletedErr if mustSuspend
// is false. Any other error means that the clump can't wait and continues.
[[nodiscard]] MgErr SuspendUntilRelaunch(bool mustSuspend, OrNull<QElement*> clump, uint32_t occurrence, uint32_t handler, int32_t timeoutMs);
