// The values that a unit's code works on, for everybody else.
//
// They belong to whoever has the unit's data space: the code reads and writes them without a lock, and what their handles lead to goes
// when it writes new ones. Panels, clients and hosts meet it at the transfer values (DCOTransfer.h), and touch the unit's own only by
// this:
//
//                 while the unit rests    while it runs
//     inputs      read and set            read: these are its defaults, which no code changes. Set before its next reservation, or about a
//                                         second after the run
//     outputs     read and set            neither. What panels see is what the code has written
#pragma once
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DSHeader.h"

class OwnValues {
public:
    // Until the end of the scope nobody begins to run the unit: who comes waits. So only values are copied meanwhile.
    explicit OwnValues(DSHeader* header);
    ~OwnValues();
    OwnValues(const OwnValues&) = delete;
    OwnValues& operator=(const OwnValues&) = delete;

    bool AreAtRest() const { return m_atRest; }
    // Null: the code may be changing it.
    void* Find(const FPDCOInfoTableEntry* element) const;
    // The default from now on, also if the code sees it later. An output of a running unit keeps what it has.
    [[nodiscard]] MgErr SetDefault(const FPDCOInfoTableEntry* element, const void* value);

private:
    MgErr Put(const FPDCOInfoTableEntry* element, const void* value) const;
    void PutWhatWaits() const;

    DSHeader* const m_header;
    const ThMutexHolder m_lock;
    const bool m_atRest;
};

// A copy; of what panels see while the code may be changing the value itself.
[[nodiscard]] MgErr CopyOwnValue(DSHeader* header, const FPDCOInfoTableEntry* element, void* destination);
void ForgetNewDefaults(DSHeader* header);  // the data space goes

constexpr int32_t kNewDefaultsTimer = 23;
void PutNewDefaults();  // where the units have come to rest. Main thread
