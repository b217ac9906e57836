// Helpers shared by the functions for queues and those for notifiers.
#pragma once
#include "services/queues/MechFactory.h"
#include "types/core/TypeAt.h"

// Prepares the record for a new wait, so that nothing of the previous one is left. Returns kArgErr without a record or with
// refnum 0.
inline MgErr BeginWait(const MechCall& call, bool preview, OrNull<void*> destination)
{
    if (!call.record) {
        DBG_REPORT(kDWarn, "RelaunchData cannot be NULL");
        return kArgErr;
    }
    ResetRelaunchData(call.record, call.clump, call.refnum, preview, destination, nullptr);
    return call.refnum ? kNoErr : kArgErr;
}

// The factory is null while the service is stopped; no refnum exists then.
template <class Call> MgErr WithFactory(OrNull<MechFactory*> factory, uint32_t refnum, Call useFactory)  // useFactory(MechFactory&)
{
    return factory && refnum ? useFactory(*factory) : kArgErr;
}

inline MgErr TimeOutOf(OrNull<MechFactory*> factory, SynchRec MechUnit::*list, RelaunchData* record)
{
    if (!record)
        return kArgErr;
    ThMutexAcquire(record->lock);
    const uint32_t refnum = record->key;
    ThMutexRelease(record->lock);
    return WithFactory(factory, refnum, [=](MechFactory& units) { return units.TimeOut(refnum, list, record->occurrence); });
}

// Stores an output if the program asked for it.
template <class T> void Give(OrNull<T*> output, T value)
{
    if (output)
        *output = value;
}

inline void GiveNoName(OrNull<LStrHandle*> name)
{
    if (name)
        DSDisposeHandle(std::exchange(*name, nullptr));
}
