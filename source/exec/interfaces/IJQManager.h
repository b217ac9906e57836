// What execution and services ask of the start-up thread's event queue.
#pragma once
#include "components/Component.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "core/Types.h"

class LinkObjWatcher;

class IJQManager {
public:
    virtual void TriggerBGAppTasks() {}          // the main loop comes back soon, for background work
    virtual int32_t WEventAvail() { return 0; }  // events wait, or the main thread does, for units
    // Takes out the events that the filter answers with other than 0; their number. It gets those with a command code, as words (QueuedCodeEvent).
    virtual int32_t WPurgeEvents(int32_t (*filter)(const int32_t* event, void* argument), OrNull<void*> argument) { return 0; }
    // Removes the object, soon, unless somebody needs it. The watcher is the callee's, and may be null: then everything
    // that nobody needs goes.
    virtual void PostCloseOrPurge(OrNull<LinkObjWatcher*> watcherGivenAway) {}

    // While the main thread waits for units, its loops go on behind a stop of the engine: units end by posted events.
    virtual void BeginUnitWait() {}
    virtual void EndUnitWait() {}
    // What others want of the main loop's outermost level is done now: the caller may wait for them.
    virtual void DoRootLoopWork() {}
};

// Such a wait, as long as the scope lasts. On the start-up thread.
class UnitWait {
public:
    UnitWait() { Component<IJQManager>::Get().BeginUnitWait(); }
    ~UnitWait() { Component<IJQManager>::Get().EndUnitWait(); }
    UnitWait(const UnitWait&) = delete;
    UnitWait& operator=(const UnitWait&) = delete;

    // Between two looks, whether they have ended. After a second this loop stands in for the outermost one: they may wait for who needs that.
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
