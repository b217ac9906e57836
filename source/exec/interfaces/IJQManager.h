// What the execution code and services need from the start-up thread's event queue.
#pragma once
#include "components/Component.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "core/Types.h"

class LinkObjWatcher;

class IJQManager {
public:
    virtual void TriggerBGAppTasks() {}          // makes the main loop return soon, for background work
    virtual int32_t WEventAvail() { return 0; }  // whether events are waiting, or the main thread is waiting for units
    // Removes the events for which the filter doesn't return 0, and returns their number. The
    // filter receives only events with a command code, as words (see QueuedCodeEvent).
    virtual int32_t WPurgeEvents(int32_t (*filter)(const int32_t* event, void* argument), OrNull<void*> argument) { return 0; }
    // Soon removes the watched object from memory, unless something still needs it. The function
    // takes over the watcher. A null watcher removes all objects that nothing needs.
    virtual void PostCloseOrPurge(OrNull<LinkObjWatcher*> watcherGivenAway) {}

    // While the main thread waits for units, its loops continue even after the engine was told to
    // stop, since units need posted events to end.
    virtual void BeginUnitWait() {}
    virtual void EndUnitWait() {}
    // Does the work that is otherwise left to the main loop's outermost level. Call during a long
    // wait, since the units may be waiting for that work.
    virtual void DoRootLoopWork() {}
    virtual bool MustWaitForRootLoop() { return false; }  // whether such work can't be done now
};

// Create one on the start-up thread while it waits for units; the wait ends with the object's
// scope.
class UnitWait {
public:
    UnitWait() { Component<IJQManager>::Get().BeginUnitWait(); }
    ~UnitWait() { Component<IJQManager>::Get().EndUnitWait(); }
    UnitWait(const UnitWait&) = delete;
    UnitWait& operator=(const UnitWait&) = delete;

    // Call repeatedly until the units have ended. After a second it also does the work of the main
    // loop's outermost level, since the units may be waiting for that.
    void Pump(Bool32 handleOS) const
    {
        constexpr uint32_t kLong = 1000;
        ThMsgPump(handleOS);
        if (MilliSecs() - m_begin >= kLong)
            Component<IJQManager>::Get().DoRootLoopWork();
    }

private:
    const uint32_t m_begin = MilliSecs();
};
