#include "diagnostics/EventLogging.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "diagnostics/EventLoggingState.h"
#include "platform/Clock.h"
#include "platform/EventLog.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <utility>

// Created once and never destroyed: a thread may be waiting for it when event logging ends.
static ThMutex gEventLoggingMutex;

static std::atomic<bool> gLoggingEnabled;  // read without the lock for every event
static bool gIsInitialised;
static int32_t gThreadLoggingEnabled;
static uint32_t gSubsysFlags, gRealtimeFlags;
static uint32_t gHighWordTimestamp;

static constexpr int32_t kBufferSize = 16384, kLeastLogSize = 65536;
static RingBufferParams ringBufParams;
static int32_t gLogBufferSize;

EventLoggingLock::EventLoggingLock() : m_holder(gEventLoggingMutex) {}
EventLoggingLock::operator bool() const { return gIsInitialised; }

bool EventLoggingIsOn() { return gLoggingEnabled; }
int32_t EventLogCapacity() { return ringBufParams.maximumBuffers * kBufferSize; }
uint32_t EventLogFirstHighWord() { return gHighWordTimestamp; }

// -- The recorder

static void SetLogSize(int32_t size)
{
    if (size < kLeastLogSize) {
        DBG_REPORT(kDWarn, "User supplied buffer size is below the minimum " << kLeastLogSize
                                                                               << " bytes.  Rounding up to minimum size.");
        size = kLeastLogSize;
    }
    gLogBufferSize = size;
    ringBufParams.maximumBuffers = size / kBufferSize;
}

static void VxWorksAllocateLogBuffer()
{
    RingBuffer* ring = rBuffCreate(&ringBufParams);
    if (!ring) {
        DBG_REPORT(kDWarn, "Out of memory - Failed to recreate ring buffer");
    } else if (!wvLogCreate(ring)) {
        rBuffDestroy(ring);
        DBG_REPORT(kDWarn, "VxWorksAllocateLogBuffer: Failed to create wvLog");
    }
}

static void DeleteLog()
{
    if (wvCurrentLogGet() && wvLogDelete(wvCurrentLogListGet(), wvCurrentLogGet()))
        DBG_REPORT(kDWarn, "VxWorksClearLogBuffer: Error deleting wvLog");
}

static void StartStopEventLog(bool on)
{
    if (on) {
        uint32_t low;
        GetHighResTimestamp(&gHighWordTimestamp, &low);
        gRolloverFirstRun = 1;
    } else {
        wvEvtLogStop();
    }
    for (int32_t objectType : {1, 2, 6, 18})
        wvObjInst(objectType, nullptr, on);
    if (on)
        wvEvtLogStart();
}

// Replaces the recorder's log. Call only while nothing is recorded.
static void VxWorksClearLogBuffer()
{
    bool wasOn = gLoggingEnabled.exchange(false);
    if (wasOn)
        StartStopEventLog(false);
    DeleteLog();
    VxWorksAllocateLogBuffer();
    if (wasOn)
        StartStopEventLog(true);
    gLoggingEnabled = wasOn;
}

// -- Set-up

static void ReadSettings(Bool32* threadTracing)
{
    *threadTracing = FindSetting("EventLogging.EnableThreadTracing").value_or(*threadTracing);
    gSubsysFlags = uint32_t(ReadSetting("EventLogging.SubsysFlags"));
    gRealtimeFlags = uint32_t(ReadSetting("EventLogging.RealtimeFlags"));
    SetLogSize(ReadSetting("EventLogging.BufferSize"));
}

void InitEventLoggingMgr(bool unitTracing)
{
    if (!gEventLoggingMutex && ThMutexCreate(&gEventLoggingMutex, "EventLoggingMutex"))
        return;
    EventLoggingLock lock;
    if (lock)
        return;
    wvPartitionSet(memSysPartId);
    ringBufParams = {wvPartitionGet(), 4, 0, kBufferSize, kBufferSize, wvRBuffErrorHandler, 1};
    int32_t threadTracing = 0;
    ReadSettings(&threadTracing);
    wvRBuffMgrPriorityDefault = 100;
    wvMaximumLogs = 5;
    if (!wvCurrentLogListGet() && wvLogListCreate()) {
        DBG_REPORT(kDWarn, "InitEventLoggingMgr: Failed to create log list");
        return;
    }
    gIsInitialised = true;
    EventLoggingConfigure(0, unitTracing, threadTracing, nullptr);
}

void EventLoggingUninit()
{
    EventLoggingLock lock;
    if (!lock)
        return;
    EventLoggingEnable(false);
    gThreadLoggingEnabled = 0;
    DeleteLog();
    wvLogListDelete(wvCurrentLogListGet());
    gIsInitialised = false;
}

void EventLoggingConfigure(bool wasTracing, bool unitTracing, bool threadTracing, OrNull<int32_t*> bufferSizeInOut)
{
    EventLoggingLock lock;
    if (!lock)
        return;
    bool traced = std::exchange(gThreadLoggingEnabled, threadTracing) || wasTracing;
    if (bufferSizeInOut) {
        if (*bufferSizeInOut > 0 && !wvCurrentLogGet())
            SetLogSize(*bufferSizeInOut);
        *bufferSizeInOut = gLogBufferSize;
    }
    if (unitTracing || threadTracing) {
        VxWorksClearLogBuffer();
        EventLoggingSetFlags(gSubsysFlags, gRealtimeFlags);
    } else if (traced) {
        if (gLoggingEnabled.exchange(false))
            StartStopEventLog(false);
        VxWorksClearLogBuffer();
    }
}

void EventLoggingEnable(bool on)
{
    EventLoggingLock lock;
    if (!lock)
        return;
    if (gLoggingEnabled == on)
        return;
    if (on) {
        StartStopEventLog(true);
        gLoggingEnabled = true;
        EventLoggingLogUserEvent(kEventRecordingStarted, 0);
    } else {
        EventLoggingLogUserEvent(kEventRecordingStopped, 0);
        gLoggingEnabled = false;
        StartStopEventLog(false);
    }
}

void EventLoggingClearLog()
{
    EventLoggingLock lock;
    if (!lock)
        return;
    if (wvCurrentLogGet())
        VxWorksClearLogBuffer();
}

// -- What is recorded

enum : uint32_t { kSwitchClass = 1, kAllClasses = 7 };

static constexpr struct {
    uint32_t classes;  // the event classes that these flags select
    uint32_t subsystemFlags;
    uint32_t realtimeFlags;
} kFlags[] = {
    {kAllClasses, 0x00070000, 0xF8003FFD},
    {kSwitchClass, 0x00380000, 0x00000002},
};

void EventLoggingSetFlags(uint32_t subsystemFlags, uint32_t realtimeFlags)
{
    EventLoggingLock lock;
    if (!lock)
        return;
    wvEvtClassClear(kAllClasses);
    for (auto& flags : kFlags)
        if (subsystemFlags & flags.subsystemFlags || realtimeFlags & flags.realtimeFlags)
            wvEvtClassSet(flags.classes);
    gSubsysFlags = subsystemFlags;
    gRealtimeFlags = realtimeFlags;
}

void EventLoggingGetFlags(OrNull<uint32_t*> subsystemFlags, OrNull<uint32_t*> realtimeFlags)
{
    EventLoggingLock lock;
    uint32_t classes = lock ? wvEvtClassGet() : 0, subsystem = 0, realtime = 0;
    for (auto& flags : kFlags)
        if (classes & flags.classes) {
            subsystem |= flags.subsystemFlags;
            realtime |= flags.realtimeFlags;
        }
    if (subsystemFlags)
        *subsystemFlags = subsystem;
    if (realtimeFlags)
        *realtimeFlags = realtime;
}

// -- The engine's own events

static void LogEvent(uint32_t eventId, uint32_t size, OrNull<const void*> data)
{
    evtLogPoint(eventId & 0xFFFF, taskIdSelf(), size, data);
}

void EventLoggingLogUserEvent(uint32_t eventId, uint32_t argCount, ...)
{
    if (!gLoggingEnabled)
        return;
    uint32_t words[4];
    if (argCount > std::size(words))
        DBG_REPORT(kDWarnInternal, "EventLoggingLogUserEvent: Too many arguments passed in");
    argCount = std::min<uint32_t>(argCount, std::size(words));
    va_list args;
    va_start(args, argCount);
    for (uint32_t i = 0; i < argCount; i++)
        words[i] = va_arg(args, uint32_t);
    va_end(args);
    LogEvent(eventId, argCount * sizeof words[0], words);
}

void EventLoggingLogUserBuffer(uint32_t eventId, uint32_t size, OrNull<const void*> buffer)
{
    if (gLoggingEnabled && buffer)
        LogEvent(eventId, size, buffer);
}

void EventLoggingLogThreadInfo()
{
    EventLoggingLock lock;
    if (!lock)
        return;
    if (gThreadLoggingEnabled && gLoggingEnabled)
        LogEvent(kEventThreadInfo, 0, nullptr);  // the log's reader adds the table of threads
}
