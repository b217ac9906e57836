// Information about the callers of running code. Call on the thread that runs the data space: its
// callers wait for it, so they remain. The debugger may also call on the main thread. There the
// call may end at any moment, and only units that are loaded can be callers.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"

// The clump that called the data space. Null if the unit was started without a caller, or if the
// call has ended. The result may change between two calls, so call this once and keep it.
const QElement* GetCallingElement(const DSHeader* header);
// Returns the caller's data space, and stores its unit in *unit, which may be null.
DSHeader* GetCallerDS(const DSHeader* header, OrNull<Gexon**> unit);
CPP_API bool IsTopCallerProxyKQ(OrNull<const DSHeader*> header);  // whether the outermost caller isn't a program unit
CPP_API bool IsDynamicDispatchKQ(OrNull<Gexon*> unit);            // whether an object determines which of several units runs
// Stores the calling unit and the node of its diagram; both pointers may be null. Returns false if
// there is no caller.
bool GetCallerNIdx(DSHeader* header, OrNull<Gexon**> unit, OrNull<int32_t*> node);

// Sets or clears flags by which a debugger influences a call. The call may be running at the same
// time.
inline void ChangeWishes(KQParamTable* call, KQCallFlags wishes, bool on)
{
    if (on)
        __atomic_fetch_or(&call->flags, wishes, __ATOMIC_RELAXED);
    else if (__atomic_load_n(&call->flags, __ATOMIC_RELAXED) & wishes)
        __atomic_fetch_and(&call->flags, ~wishes, __ATOMIC_RELAXED);
}

// The record of a call through a reference. StatusOf returns null for other calls, which keep a
// truth value in the same field.
struct CallStatus {
    uint32_t ref;
    uint32_t reserved;
    MgErr status;
};
inline CallStatus* StatusOf(const KQParamTable& call) { return call.keepsHeldUnits > 1 ? reinterpret_cast<CallStatus*>(call.keepsHeldUnits) : nullptr; }

extern "C" {

// Stores the names of the running unit, its caller and so on, as an array of strings. Also stores
// the number of names and the total number of characters; both pointers may be null. Returns
// kArgErr if the calling thread doesn't run that data space.
MgErr GetCallChain(DSHeader* runningHeader, UHandle* names, OrNull<int32_t*> count, OrNull<int32_t*> size);

}
CPP_API MgErr CallChain(UHandle names);  // for the unit that the calling thread runs; names must be an existing array
