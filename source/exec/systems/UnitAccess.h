// The right to use something that only one clump may use at a time, such as a device. A clump that has to wait for it
// is parked; its thread goes on with others.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include "exec/systems/ExecQ.h"

// Clients may keep fields of their own behind it.
struct UnitAccessRec {
    QuadChar tag;  // kUnitAccessible or kUnitNotAccessible
    int32_t reentryAllowed;
    ThMutex rightsMutex;
    QElement* holder;
    ExecQ* waiters;
};
static_assert(sizeof(UnitAccessRec) == 20);

constexpr QuadChar kUnitAccessible = MakeQuadChar("UACC"), kUnitNotAccessible = MakeQuadChar("UANA");

enum UnitAccessFn : int32_t { kUnitAccessCancel, kUnitAccessAcquire, kUnitAccessRelease };
enum UnitAccessAnswer : int32_t {
    kUnitAccessGranted = 0,
    kUnitAccessQueued = 1,     // yield; the clump runs again when it has the right
    kUnitAccessRefused = 3,    // not available, or there was nothing to do
    kUnitAccessCancelled = 4,  // it waited, and runs again now
};

// size in bytes, of a record that begins with a UnitAccessRec.
UnitAccessRec* NewUnitAccessRecord(uint32_t size);  // null: less than the fields above, or no memory
inline UnitAccessRec* NewDefaultUnitAccessRecord() { return NewUnitAccessRecord(sizeof(UnitAccessRec)); }
void DisposeUnitAccessRecord(UnitAccessRec* record);  // nobody may be waiting

void SetUnitAccessAvailable(UnitAccessRec* record, bool available);  // not available: who waits is refused
void WakeUnitAccessWaiters(UnitAccessRec* record);                   // they run again, and may ask again
extern "C" UnitAccessAnswer UnitAccess(UnitAccessRec* record, QElement* clump, UnitAccessFn fn) noexcept;
