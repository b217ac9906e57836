/*
 * Connects the engine's event system to the code that runs program units. Starting sets up the
 * cleanup table, registers one handler for each event code and installs the factory for default
 * execution behaviour. Stopping undoes these steps in reverse, so what is registered here is gone
 * before the cleanup table is.
 */
#include "app/UnitExecution.h"
#include "app/MainEvents.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/running/DefaultExecBehavior.h"
#include "exec/running/ExecEvents.h"

// A CodeHandler gets only the arguments, not the code it was registered for. Each instance
// therefore has its code built in and passes it on to HandleExecEvent.
template <int32_t code> static void Handle(const uint32_t args[8]) { HandleExecEvent(code, args); }

struct EventHandler {
    int32_t code;
    CodeHandler handler;
};
// One code fills both members, so a number can't be paired with the handler of another.
template <int32_t code> static constexpr EventHandler kHandler = {code, Handle<code>};
static constexpr EventHandler kHandlers[] = {kHandler<kKQDoneEvent>, kHandler<kPanelWaitEvent>, kHandler<kErrorStopEvent>, kHandler<kRunStateEvent>};

MgErr StartUnitExecution()
{
    // This step comes first because it can fail: nothing is registered yet, so the early return
    // leaves nothing to undo.
    if (const MgErr err = InitCleanupTable(nullptr))
        return err;
    for (const EventHandler& each : kHandlers)
        RegisterCodeHandler(each.code, each.handler);
    gNewDefaultExecBehavior = NewDefaultExecBehavior;
    return kNoErr;
}

void StopUnitExecution()
{
    // Units get no new default behaviour from here on. The loop after it must go through the same
    // kHandlers as the start, or a code would keep its handler after the stop.
    gNewDefaultExecBehavior = nullptr;
    for (const EventHandler& each : kHandlers)
        RegisterCodeHandler(each.code, nullptr);
    DisposeCleanupTable();
}
