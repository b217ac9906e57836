// Dynamic event registrations: a running program registers for events of refnums that it names. The refnum of a registration
// has its own queue, which event structures read. Registrations can also call units instead.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"
#include <vector>

struct RefObject;

enum DynEventFlags : uint32_t { kDynEventPlain = 0, kCallsUnit = 2 };
FLAGS(DynEventFlags)

// Compiled code fills one entry for each event that it registers for.
struct DynEventEntry {
    uint32_t eventCode = 0;          // the lower 29 bits are the type
    uint32_t eventSource = 0;  // an EventSource
    uint32_t eventFlags = 0;  // EventFlags
    DynEventFlags flags = kDynEventPlain;
    const DSTM* map = nullptr;       // of the registering code, for the two types
    int32_t refType = 0;             // type of the value in `refs`, if above 0
    void* reservedA = nullptr;
    const void* refs = nullptr;      // a refnum, or a cluster or array of refnums; replaced by a pointer to the registration's copy
    const void* formerRefs = nullptr;// what the code last saw in `refs`; if equal, `refs` is unchanged
    uint32_t callback = 0;           // refnum of a unit
    int32_t parameterType = -1;      // type of a value passed to that unit, if 0 or above
    void* reservedB = nullptr;
    const void* parameter = nullptr; // the value; replaced like `refs`
    uint32_t parameterStays = 0;     // 1 if the parameter hasn't changed since the last registration
    void* extra = nullptr;           // a block of DSNewPtr, which is deleted with the registration
    const char* name = nullptr;      // replaced like `refs`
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

// Returns the record of the registration whose refnum is in *refnumInOut. If that is 0 or no registration, creates a new
// one; with isForCallbacks always creates a new one. Returns null if the existing record has another number of entries, or
// if there is no memory.
DynEventRegHandle DynEventAllocRegInfo(int32_t count, Bool32 isForCallbacks, uint32_t* refnumInOut);
// Replaces what is registered with the events that the entries describe, or with nothing if `registers` is 0. Returns the
// first error; the entries after the one that failed aren't registered then. Returns kBadObjRefErr if the registration
// doesn't exist or `info` isn't its record.
MgErr DynEventRegister(OrNull<DSHeader*> header, uint32_t refnum, DynEventRegHandle info, Bool32 registers, int32_t unused);
// Returns kArgErr if the registration doesn't exist.
MgErr DynEventFreeRegInfo(OrNull<DSHeader*> header, uint32_t refnum, Bool32 force, int32_t unregisterArgument, int32_t unused);
// Makes events of the `current` registrations set the occurrence, and stops those of registrations that are only in
// `observedInOut`. Both lists may be null if count is 0.
MgErr DynEventCheckRegInfo(int32_t count, OrNull<const uint32_t*> current, OrNull<uint32_t*> observedInOut, uint32_t occurrence);
void DynEventAllocGUIDInfo();

}

uint32_t FindEventRegistration(uint32_t refnum, DynEventRegHandle* info);  // returns the registration's queue, or 0

// These work on refnum objects whose types libraries define. Call with the mutex of the refnum objects held.
// Returns the codes of the events that are registered for the object's sessions.
std::vector<uint32_t> GetUDRefnumEvents(const RefObject* object);
void UnregisterUDRefnumEvents(const RefObject* object);            // call when the sessions are deleted

[[nodiscard]] MgErr InitEventRegistrations();  // kMemErr
void UninitEventRegistrations();
