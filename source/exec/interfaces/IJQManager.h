// What execution and services ask of the start-up thread's event queue.
#pragma once
#include "core/Types.h"
#include "headless/interfaces/Component.h"

class IJQManager {
public:
    constexpr virtual ~IJQManager() = default;

    virtual void TriggerBGAppTasks() {}                  // the main loop comes back soon, for background work
    virtual int32_t WEventAvail() { return 0; }  // the number of events that wait
    virtual bool WIsAtRootLevel() { return true; }
    // Takes out the events that speak of a subject which is about to go.
    virtual void WPurgeEvents(bool (*speaksOf)(const int32_t* event, void* subject), void* subject) {}
};
