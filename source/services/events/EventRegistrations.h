// What a running program registers for, by refnums that it names. Behind the refnum of such a registration lies a queue of its
// own, which event structures read; or its events call units.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"
#include <vector>

struct RefObject;

enum DynEventFlags : uint32_t { kDynEventPlain = 0, kCallsUnit = 2 };
FLAGS(DynEventFlags)

// Compiled code fills one for each event that it wants.
struct DynEventEntry {
    uint32_t eventCode = 0;          // the lower 29 bits are the type
    uint32_t eventSource = 0;  // an EventSource
    uint32_t eventFlags = 0;  // EventFlags
    DynEventFlags flags = kDynEventPlain;
    const DSTM* map = nullptr;       // of the code that registers, for the two types
    int32_t refType = 0;             // above 0: that of the value below
    void* reservedA = nullptr;
    const void* refs = nullptr;      // refnum, or a cluster or array of them. The registration keeps a copy, and puts it here
    const void* formerRefs = nullptr;// the code's note of what stood there; the same: it stays as it is
    uint32_t callback = 0;           // refnum of a unit
    int32_t parameterType = -1;      // 0 and above: of a value for that unit
    void* reservedB = nullptr;
    const void* parameter = nullptr; // as refs
    uint32_t parameterStays = 0;     // it has not changed since the last time
    void* extra = nullptr;           // a block of DSNewPtr, which ends with the registration
    const char* name = nullptr;      // as refs
};

struct DynEventRegInfo {
    uint32_t queue;
    int32_t isForCallbacks;
    int32_t count;
    DynEventEntry* Entries() { return reinterpret_cast<DynEventEntry*>(this + 1); }
};
static_assert(sizeof(DynEventEntry) == 64 && sizeof(DynEventRegInfo) == 12);
using DynEventRegHandle = DynEventRegInfo**;

extern "C" {

// The record of the registration that *refnumInOut stands for; one that is none becomes a new one, as does every one for callbacks.
// Null: it has another number of entries, or there is no memory.
// refnumInOut holds a registration's refnum, or 0 before there is one.
DynEventRegHandle DynEventAllocRegInfo(int32_t count, Bool32 isForCallbacks, uint32_t* refnumInOut);
// Wants what the entries say, and nothing of what they said before; or nothing at all any more. The first error; then the
// entries behind it want nothing. kBadObjRefErr: no such registration
MgErr DynEventRegister(OrNull<DSHeader*> header, uint32_t refnum, DynEventRegHandle info, Bool32 registers, int32_t unused);  // info: the refnum's own
MgErr DynEventFreeRegInfo(OrNull<DSHeader*> header, uint32_t refnum, Bool32 force, int32_t unregisterArgument, int32_t unused);  // kArgErr: no such registration
// Sets the occurrence for the events of the current registrations, no longer for those of the observed ones.
MgErr DynEventCheckRegInfo(int32_t count, OrNull<const uint32_t*> current, OrNull<uint32_t*> observedInOut, uint32_t occurrence);  // both null only with a count of 0
void DynEventAllocGUIDInfo();

}

uint32_t FindEventRegistration(uint32_t refnum, DynEventRegHandle* info);  // its queue, or 0

// Refnum objects of types that libraries define. The caller holds their mutex.
std::vector<uint32_t> GetUDRefnumEvents(const RefObject* object);  // the codes of those of its sessions that somebody waits for
void UnregisterUDRefnumEvents(const RefObject* object);            // its sessions go

[[nodiscard]] MgErr InitEventRegistrations();  // kMemErr
void UninitEventRegistrations();
