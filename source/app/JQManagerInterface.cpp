/*
 * Passes requests on to the background tasks and the event queue, and fits a filter for plain
 * integers to the queue's own events.
 */
#include "app/JQManagerInterface.h"
#include "app/BGAppTask.h"
#include "app/WEventQueue.h"

void JQManagerInterface::TriggerBGAppTasks() { GetBGAppTask()->Trigger(); }
int32_t JQManagerInterface::WEventAvail() { return WCountReadyEvents(); }

int32_t JQManagerInterface::WPurgeEvents(int32_t (*filter)(const int32_t* event, void* argument), void* argument)
{
    // The queue hands its callback a single pointer, so function and argument travel together.
    // They live on the stack, only until this call returns.
    struct Filter {
        int32_t (*proc)(const int32_t*, void*);
        void* argument;
    } wanted = {filter, argument};
    // Without the :: the name would mean this method.
    return ::WPurgeEvents(
        [](const WEvent* event, void* wanted) {
            const auto& filter = *static_cast<const Filter*>(wanted);
            return filter.proc(reinterpret_cast<const int32_t*>(event), filter.argument);
        },
        &wanted);
}

JQManagerInterface* GetJQManagerInterface()
{
    static constinit JQManagerInterface manager;
    return &manager;
}
