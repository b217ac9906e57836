// Access to something that only one clump at a time may use, such as a device. A clump that has to
// wait for it is queued, and its thread continues with other clumps.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include "exec/systems/ExecQ.h"

// Users may add fields of their own behind these.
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
    kUnitAccessQueued = 1,     // the clump has to yield; it runs again once it has access
    kUnitAccessRefused = 3,    // the record isn't available, or there was nothing to do
    kUnitAccessCancelled = 4,  // the clump was waiting, and now runs again
};

// size is that of the whole record in bytes, which begins with a UnitAccessRec.
UnitAccessRec* NewUnitAccessRecord(uint32_t size);  // null if size is too small or memory is exhausted
inline UnitAccessRec* NewDefaultUnitAccessRecord() { return NewUnitAccessRecord(sizeof(UnitAccessRec)); }
void DisposeUnitAccessRecord(UnitAccessRec* record);  // no clump may be waiting

void SetUnitAccessAvailable(UnitAccessRec* record, bool available);  // while it isn't available, waiting clumps are refused
void WakeUnitAccessWaiters(UnitAccessRec* record);                   // the waiting clumps run again, and may try again
extern "C" UnitAccessAnswer UnitAccess(UnitAccessRec* record, QElement* clump, UnitAccessFn fn) noexcept;
