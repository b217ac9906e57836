// A queue or a notifier: its elements, who waits for it, and the refnums that stand for it.
#pragma once
#include "services/queues/CircularJQDataBuffer.h"
#include "services/queues/SynchRec.h"
#include "text/strings/LString.h"
#include <atomic>
#include <string>
#include <string_view>

class MechUnit {
public:
    // Throws JQExcept or std::bad_alloc.
    MechUnit(JQContext* context, std::string_view name, int32_t initialSpace, int32_t maxSpace, const TDR& elementType, bool lossy);
    virtual ~MechUnit();  // wakes who still waits
    MechUnit(const MechUnit&) = delete;
    MechUnit& operator=(const MechUnit&) = delete;

    // Everything in the buffer; without keep it leaves the unit. A destination may be null. None is no error.
    [[nodiscard]] virtual MgErr GetAll(const TDR& type, void* destination, bool keep) = 0;

    void GiveNewRefNumToUnit(uint32_t refnum) { refnums.push_back(refnum); }
    void RemoveRefNumFromUnit(uint32_t refnum) { std::erase(refnums, refnum); }

    CircularJQDataBuffer buffer;
    SynchRec readers;
    SynchRec writers;              // a notifier has none
    ThMutex mutex = nullptr;       // of all this
    JQContext* const context;
    const std::string name;        // empty: nobody finds it by name
    std::vector<uint32_t> refnums; // in the order in which they were obtained. Also under the factory's lock when it changes
    bool isDead = false;           // the last refnum has gone
    std::atomic<int32_t> references = 1;  // the refnums have one together; each operation, one for its duration
    uint32_t sequence = 0;         // of a notifier's last notification; 0: none yet
};

class QueueUnit final : public MechUnit {
public:
    using MechUnit::MechUnit;
    MgErr GetAll(const TDR& arrayType, void* destination, bool keep) override;  // as an array
};

class NotifierUnit final : public MechUnit {
public:
    using MechUnit::MechUnit;
    MgErr GetAll(const TDR& type, void* destination, bool keep) override;       // the notification, or the type's default value
};
