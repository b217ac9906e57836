/*
 * Controls tracing in two steps. TraceToolConfigure attaches the observer and numbers the data
 * spaces that exist, and TraceToolEnableLogging decides whether events are written. Unit events
 * need both, in that order, because enabling copies gKQTracingEnabled into gLogKQEvents at that
 * moment.
 */
#include "debugger/trace/TraceTool.h"
#include "core/Surely.h"
#include "core/memory/MemoryManager.h"
#include "debugger/EachDataSpace.h"
#include "debugger/trace/TracedSpaces.h"
#include "debugger/trace/TraceObserver.h"
#include "diagnostics/EventLogging.h"
#include <utility>

static int32_t gIsLogging;

MgErr InitTraceTool()
{
    if (const MgErr err = InitTracedSpaces())
        return err;
    InitEventLoggingMgr(gKQTracingEnabled);
    return kNoErr;
}

void UninitTraceTool()
{
    // Logging ends before the configuration is undone, because the closing descriptions need the
    // numbers that TraceToolConfigure takes away.
    TraceToolEnableLogging(0);
    if (gKQTracingEnabled)
        TraceToolConfigure(0, 0, nullptr);
    EventLoggingUninit();
    UninitTracedSpaces();
}

void TraceToolConfigure(Bool32 units, Bool32 threads, OrNull<int32_t*> bufferSizeInOut)
{
    EventLoggingConfigure(gKQTracingEnabled, units, threads, bufferSizeInOut);
    // The observer reports when a data space is deleted, so it remains attached as long as any data space has a number.
    if (units && !gKQTracingEnabled) {
        // AddTracedSpace adds nothing while this flag is 0, so it has to be set before the
        // existing data spaces are gone through.
        gKQTracingEnabled = GetTraceObserver()->AttachThingToExec(kTracerThing) == kNoErr;
        Surely([] { ForEachDataSpace(nullptr, [](DataSpace* each) { AddTracedSpace(each->Header()); }); });
    } else if (!units && std::exchange(gKQTracingEnabled, 0)) {
        ForgetTracedSpaces();
        (void)GetTraceObserver()->DetachThingFromExec(kTracerThing);
    }
}

void TraceToolEnableLogging(Bool32 on)
{
    constexpr uint32_t kTraceStops = 3;
    if (std::exchange(gIsLogging, on != 0) == (on != 0))
        return;
    if (on) {
        EventLoggingEnable(true);
        gLogKQEvents = gKQTracingEnabled;
        return;
    }
    TraceToolEnableDetailedLogging(0);
    // The closing records from here on still go to the log, so EventLoggingEnable(false) has to
    // come last.
    EventLoggingLogUserEvent(kTraceStops, 0);
    if (std::exchange(gLogKQEvents, 0))
        LogTracedSpaces();
    EventLoggingLogThreadInfo();
    EventLoggingEnable(false);
}

void TraceToolEnableDetailedLogging(Bool32 on)
{
    MemSetMutexAccessProc(on ? TraceToolLogMemMutexAccess : nullptr);
    if (on)
        EventLoggingSetFlags(0x110000, 3);
    else
        EventLoggingSetFlags(0x100000, 2);
}

void TraceToolLogMemMutexAccess(Bool32 isHeld)
{
    constexpr uint32_t kAsksForMemory = 514, kHasMemory = 516;
    EventLoggingLogUserEvent(isHeld ? kHasMemory : kAsksForMemory, 0);
}
