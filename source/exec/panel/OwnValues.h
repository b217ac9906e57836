// Access to the values that a unit's code works on, from outside that code.
//
// These values belong to the thread that has the unit's data space. The code reads and writes them
// without a lock, and may free the memory behind their handles when it writes new values. Panels,
// clients and hosts use the transfer values (DCOTransfer.h) to exchange data with the code. They
// may access the unit's own values only through this class:
//
// - While the unit is idle, inputs and outputs can be read and set.
// - While it runs, inputs can be read, since they hold the defaults, which no code changes. A
//   default that is set takes effect before the unit's next reservation, or about a second after
//   the run.
// - While it runs, outputs can't be accessed. Panels see what the code has written to the transfer
//   values.
#pragma once
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DSHeader.h"

class OwnValues {
public:
    // Until this object is destroyed, no thread can start to run the unit; threads that try to will
    // wait. So do nothing but copy values meanwhile.
    explicit OwnValues(DSHeader* header);
    ~OwnValues();
    OwnValues(const OwnValues&) = delete;
    OwnValues& operator=(const OwnValues&) = delete;

    bool AreAtRest() const { return m_atRest; }
    // Returns null if the code may be changing the value.
    void* Find(const FPDCOInfoTableEntry* element) const;
    // Sets the element's default, even if the code only receives it later. An output of a running
    // unit keeps its value.
    [[nodiscard]] MgErr SetDefault(const FPDCOInfoTableEntry* element, const void* value);

private:
    MgErr Put(const FPDCOInfoTableEntry* element, const void* value) const;
    void PutWhatWaits() const;

    DSHeader* const m_header;
    const ThMutexHolder m_lock;
    const bool m_atRest;
};

// Copies the element's value. If the code may be changing it, copies the value that panels see.
[[nodiscard]] MgErr CopyOwnValue(DSHeader* header, const FPDCOInfoTableEntry* element, void* destination);
void ForgetNewDefaults(DSHeader* header);  // call when the data space is deleted

constexpr int32_t kNewDefaultsTimer = 23;
void PutNewDefaults();  // sets the waiting defaults of units that have become idle. Main thread
