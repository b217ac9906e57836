#include "exec/calls/CallChain.h"
#include "context/IKQExecutionState.h"
#include "exec/calls/Turns.h"
#include "exec/dataspace/DataSpace.h"

static const QElement* CallerOf(const DSHeader* header) { return __atomic_load_n(&header->entry.caller, __ATOMIC_ACQUIRE); }

DataSpace* FindTopLevelDataSpace(DataSpace* dataSpace, bool stopAtRetrying, OrNull<bool*> keepsHeldUnitsInOut)
{
    DSHeader* header = dataSpace->Header();
    // Without a caller the call has just ended, and the rest of the chain no longer belongs to it.
    const QElement* caller = CallerOf(header);
    if (!caller)
        return nullptr;
    while (caller && !IsOwnElement(header, caller)) {
        const auto* const call = static_cast<const KQParamTable*>(caller->paramTable);
        if (keepsHeldUnitsInOut && call && call->keepsHeldUnits)
            *keepsHeldUnitsInOut = true;
        if (stopAtRetrying && GetKQExecState(header) == kKQRetrying)
            break;
        header = caller->dataSpace;
        caller = CallerOf(header);
    }
    return header->owner;
}
