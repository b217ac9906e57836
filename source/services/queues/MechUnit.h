// One queue or notifier: its elements, the clumps that wait for it, and the refnums that stand for it. Call with the lock of
// its MechPlace held.
#pragma once
#include "platform/WordLocks.h"
#include "services/queues/CircularJQDataBuffer.h"
#include "services/queues/SynchRec.h"
#include "text/strings/LString.h"
#include <memory>
#include <string>
#include <string_view>

class MechUnit {
public:
    // An empty name means none. Throws JQExcept or std::bad_alloc.
    MechUnit(OrNull<JQContext*> context, std::string_view name, int32_t capacity, int32_t limitOrNone, const TDR& elementType, bool lossy);
    virtual ~MechUnit() = default;  // wakes all clumps that still wait
    MechUnit(const MechUnit&) = delete;
    MechUnit& operator=(const MechUnit&) = delete;

    // Returns everything in the buffer; without `keep` also removes it. The destination may be null. An empty buffer is no
    // error.
    [[nodiscard]] virtual MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool keep) = 0;

    CircularJQDataBuffer buffer;
    SynchRec readers;
    SynchRec writers;              // not used by notifiers
    JQContext* const context;
    const std::string name;        // if empty, the unit can't be found by name
    std::vector<uint32_t> refnums; // Oldest first. Changes need the factory's lock, too.
    uint32_t sequence = 0;         // number of a notifier's last notification; 0 if none yet
};

// Holds a unit. A place is never deleted, and is reused for other units. A thread that has found a place by a refnum can
// therefore lock it safely, and then check whether the refnum still stands for its unit.
struct MechPlace {
    RecursiveWordLock lock;          // recursive, as a wait may name a notifier twice
    std::unique_ptr<MechUnit> unit;  // null if the place is free; changes under the factory's lock
    uint32_t firstRefnum = 0;        // usually the only one; 0 once it is closed
};

class QueueUnit final : public MechUnit {
public:
    using MechUnit::MechUnit;
    MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool keep) override;  // stores an array
};

class NotifierUnit final : public MechUnit {
public:
    using MechUnit::MechUnit;
    // Stores the notification, or the type's default value if there is none.
    MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool keep) override;
};
