// What the routines for queues and for notifiers have in common.
#pragma once
#include "services/queues/MechFactory.h"
#include "types/core/TypeAt.h"

// Waits are begun by a record that the last one no longer knows. kArgErr: no record, or a refnum of 0.
inline MgErr BeginWait(const MechCall& call, bool preview, OrNull<void*> destination)  // call: with a record
{
    if (!call.record) {
        DBG_REPORT(kDWarn, "RelaunchData cannot be NULL");
        return kArgErr;
    }
    ResetRelaunchData(call.record, call.clump, call.refnum, preview, destination, nullptr);
    return call.refnum ? kNoErr : kArgErr;
}

// The factory is null while the service is stopped: then no refnum is alive.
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

// Outputs that the program did not ask for.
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
