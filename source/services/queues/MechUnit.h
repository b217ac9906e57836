// A queue or a notifier: its elements, who waits for it, and the refnums that stand for it. It is used under the lock of its
// place in the factory.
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
    // Throws JQExcept or std::bad_alloc.
    MechUnit(OrNull<JQContext*> context, std::string_view name, int32_t capacity, QueueBound limitOrNone, const TDR& elementType, bool lossy);  // name: empty for none
    virtual ~MechUnit() = default;  // wakes who still waits
    MechUnit(const MechUnit&) = delete;
    MechUnit& operator=(const MechUnit&) = delete;

    // Everything in the buffer; without keep it leaves the unit. A destination may be null. None is no error.
    [[nodiscard]] virtual MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool keep) = 0;

    CircularJQDataBuffer buffer;
    SynchRec readers;
    SynchRec writers;              // a notifier has none
    JQContext* const context;
    const std::string name;        // empty: nobody finds it by name
    std::vector<uint32_t> refnums; // in the order in which they were obtained. Also under the factory's lock when it changes
    uint32_t sequence = 0;         // of a notifier's last notification; 0: none yet
};

// Where a unit is. The place outlives it and serves other units later: whoever has just found it by a refnum can lock it, and
// then see whether the refnum still leads there.
struct MechPlace {
    RecursiveWordLock lock;          // a wait may name a notifier twice
    std::unique_ptr<MechUnit> unit;  // null: the place is free. Changes under the factory's lock
    uint32_t firstRefnum = 0;        // mostly the only one; 0 when it has gone
};

class QueueUnit final : public MechUnit {
public:
    using MechUnit::MechUnit;
    MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool keep) override;  // as an array
};

class NotifierUnit final : public MechUnit {
public:
    using MechUnit::MechUnit;
    MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<void*> arrayOrValue, bool keep) override;  // the notification, or the type's default value
};
