// What running code asks about its callers. On the thread that runs the data space: its callers wait for it, and stay. The
// debugger asks on the main thread, too, where the call may end at any moment; only units that are loaded can have called.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"

// The clump that called the data space. Null: the unit was started by itself, or the call is over. Look once.
const QElement* GetCallingElement(const DSHeader* header);
// Its data space, and the unit of that (may be null).
DSHeader* GetCallerDS(const DSHeader* header, OrNull<Gexon**> unit);
OUTSIDE_API bool IsTopCallerProxyKQ(OrNull<const DSHeader*> header);  // the chain of callers begins outside of program units
OUTSIDE_API bool IsDynamicDispatchKQ(OrNull<Gexon*> unit);    // which of several units runs depends on an object
// The unit that called, and the node of its diagram (both may be null). False: there is no caller.
bool GetCallerNIdx(DSHeader* header, OrNull<Gexon**> unit, OrNull<int32_t*> node);

// What a debugger wishes of a call. He does so while it runs.
inline void ChangeWishes(KQParamTable* call, KQCallFlags wishes, bool on)
{
    if (on)
        __atomic_fetch_or(&call->flags, wishes, __ATOMIC_RELAXED);
    else if (__atomic_load_n(&call->flags, __ATOMIC_RELAXED) & wishes)
        __atomic_fetch_and(&call->flags, ~wishes, __ATOMIC_RELAXED);
}

// Calls through a reference have it in their record. Null: others keep a truth value in that place.
struct CallStatus {
    uint32_t ref;
    uint32_t reserved;
    MgErr status;
};
inline CallStatus* StatusOf(const KQParamTable& call) { return call.keepsHeldUnits > 1 ? reinterpret_cast<CallStatus*>(call.keepsHeldUnits) : nullptr; }

extern "C" {

// The names of the running unit, of its caller and so on, as an array of strings; the number of names and that of all their
// characters (both may be null). kArgErr: the calling thread doesn't run that data space.
MgErr GetCallChain(DSHeader* runningHeader, UHandle* names, OrNull<int32_t*> count, OrNull<int32_t*> size);

}
OUTSIDE_API MgErr CallChain(UHandle names);  // of what the calling thread runs, into an array that exists
