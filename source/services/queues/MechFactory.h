// Makes and finds the queues, or the notifiers, of all programs, and does what their refnums are asked for. A queue hands each
// element to one reader; a notifier shows its latest notification to all.
//
// Any thread may call anything here. A clump that has to wait is listed in the unit, and its thread goes on with other work.
// Locks, in their order: the factory's, a unit's, the factory's wake lock, a list of waiters, a clump's record.
#pragma once
#include "core/lists/CookieJar.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "services/queues/MechUnit.h"
#include <map>
#include <memory>

constexpr int32_t kAtBack = 2;            // the place in a queue; all others mean its front

// Who calls, through which refnum, and how it can wait.
struct MechCall {
    QElement* clump;  // null: no program's
    uint32_t refnum;  // 0 where a ManyWait names several
    RelaunchData* record = nullptr;       // null: it never waits
    int32_t timeout = -1;                 // in milliseconds; below 0: none
};

// What a notifier's waiter has seen.
struct SeenNotification {
    bool ignorePrevious = false;          // it wants the next one, whatever there is
    uint32_t* last = nullptr;             // the number of the last one it saw, 0 before; null: it takes any
};

struct SeqCountMap : std::map<uint32_t, uint32_t> {  // of the last notification seen through each refnum
    size_t crowded = 16;                             // from this size on it is looked through for refnums that have gone
};

// A wait for the next notification of any of several notifiers. Each output may be null; what waits gets none.
struct ManyWait {
    std::span<const uint32_t> refnums;
    TDR type;                             // of the notifications
    UHandle* notifications;               // all that had not been seen,
    Int32ArrayHandle* refnumsOut;         // and whose they are. After an error, the refnums that have one
    bool ignorePrevious;
    uint32_t* last;                       // as in SeenNotification, for all together; or
    SeqCountMap* history;                 // for each
};

struct MechStatus {
    int32_t pendingRemove = 0, pendingInsert = 0, count = 0, maxSize = -1;
};

class MechFactory {
public:
    MechFactory(CleanupProc release, OrNull<uint32_t*> sequenceCounterToKeep);  // throws JQExcept
    virtual ~MechFactory();                                       // ends all that are left
    MechFactory(const MechFactory&) = delete;
    MechFactory& operator=(const MechFactory&) = delete;

    // Throws JQExcept or std::bad_alloc.
    virtual std::unique_ptr<MechUnit> BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity, QueueBound limitOrNone,
                                                    const TDR& elementType, bool lossy) = 0;
    virtual MgErr GetCtxtError() const = 0;

    // The refnum ends with the program that obtained it. After an error it is 0. isNew may be null.
    [[nodiscard]] MgErr ObtainMech(OrNull<QElement*> clump, OrNull<LStrHandle> name, const TDR& type, bool create, OrNull<uint8_t*> isNew,
                                   uint32_t* refnum, QueueBound limitOrNone, bool lossy);
    // With force, all refnums of the unit. Outputs may be null; the elements are those left, or copies if the unit lives on.
    MgErr ReleaseMech(OrNull<const QElement*> clump, uint32_t refnum, bool force, const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue,
                      OrNull<LStrHandle*> name);  // arrayOrValue: of a queue an array, of a notifier its value
    [[nodiscard]] MgErr GetStatusOfMech(OrNull<JQContext*> context, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<MechStatus*> status,
                                        const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool returnElements = true);  // returnElements false: only for queues, whose array is emptied

    // These three give kCompletedErr, 0 when the clump has to wait, or an error, after which nothing has changed. Once the
    // clump waits, it may already run again on another thread: its record, destination and pointers are no longer the caller's.
    // position: where an element goes in a queue: kAtBack (MechFactory.h), or any other number for its front.
    [[nodiscard]] MgErr InsertMech(const MechCall& call, int32_t position, void* datumInOut, OrNull<uint8_t*> overflow);
    [[nodiscard]] MgErr FetchMech(const MechCall& call, OrNull<void*> destinationToKeep, const SeenNotification& seen);  // call: with a record
    [[nodiscard]] MgErr WaitForMany(const MechCall& call, const ManyWait& wait);  // call: with a record; wait: with refnums

    [[nodiscard]] MgErr FlushMech(OrNull<const QElement*> clump, uint32_t refnum, const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue);
    // Ends a wait that lasts too long. kArgErr: nobody has such a refnum.
    MgErr TimeOut(uint32_t refnum, SynchRec MechUnit::*list, uint32_t occurrence);
    bool IsLive(uint32_t refnum) const { return m_jar.IsACookie(refnum); }

private:
    friend class HeldUnit;
    friend class ManyUnits;
    class ManyFetch;
    using Name = std::pair<JQContext*, std::string>;

    MechPlace* PlaceOf(uint32_t refnum) const;  // null: no live refnum
    MechPlace* LockPlaceOf(uint32_t refnum);    // the same; while it is locked, the refnum stays alive
    MechPlace* FreePlace();
    MgErr Find(const Name& nameOrNone, const TDR& type, uint32_t* refnum);
    void Make(const Name& nameOrNone, const TDR& type, uint32_t* refnum, QueueBound limitOrNone, bool lossy);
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

    ThMutex m_mutex = nullptr;      // of the names, and who obtains or releases
    CookieJar<MechPlace*> m_jar;
    std::vector<std::unique_ptr<MechPlace>> m_places;
    std::vector<MechPlace*> m_freePlaces;
    std::map<Name, MechPlace*> m_names;
    const CleanupProc m_release;

protected:
    uint32_t* const m_sequenceCounter;    // of notifications; null: these are queues
    ThMutex m_wakeMutex = nullptr;        // these two are null for queues
    ThMutex m_acquireMutex = nullptr;
};

class QueueMechFactory final : public MechFactory {
public:
    explicit QueueMechFactory(CleanupProc release) : MechFactory(release, nullptr) {}
    std::unique_ptr<MechUnit> BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity, QueueBound limitOrNone,
                                            const TDR& elementType, bool lossy) override;
    MgErr GetCtxtError() const override { return kQueueContextErr; }
};

class NotifierMechFactory final : public MechFactory {
public:
    NotifierMechFactory(CleanupProc release, OrNull<uint32_t*> sequenceCounterToKeep);
    std::unique_ptr<MechUnit> BuildMechType(OrNull<JQContext*> context, std::string_view nameOrNone, int32_t capacity, QueueBound limitOrNone,
                                            const TDR& elementType, bool lossy) override;
    MgErr GetCtxtError() const override { return kNotifierContextErr; }
};

// A unit for the time of one operation: locked, and alive. Empty: there is no such refnum.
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

// The application context of its unit; null for null.
inline JQContext* ContextOf(OrNull<const QElement*> clump) { return clump && clump->dataSpace ? DSGetKQContext(clump->dataSpace) : nullptr; }

// Lists the clump in each list, and lets it wait. Their units are locked, so nobody wakes it before it waits in earnest.
[[nodiscard]] MgErr WaitIn(std::span<SynchRec* const> lists, const MechCall& call);

// Lets the clump wait for the occurrence, or for the time to pass. 0. kCompletedErr: there is nothing to wait for. Else it
// can't wait, and goes on.
[[nodiscard]] MgErr SuspendUntilRelaunch(bool mustSuspend, OrNull<QElement*> clump, uint32_t occurrence, uint32_t handler, int32_t timeoutMs);
