// The event structures of programs. An event structure sleeps until its occurrence is set. It then finds the queue with the
// oldest event, its own or that of a registration, runs the case for that event, and returns the event to the queue.
#pragma once
#include "services/events/EventRegistrations.h"
#include "services/events/FiredEvent.h"

struct EventCase {
    int32_t result;               // the number by which the program knows the case
    uint32_t ofCode[2];
    EventSource source;
    uint32_t type, flags;  // as in EventKind
    uint32_t panelItem;
    uint32_t ofCodeToo;
    uint32_t key;                 // 0 if its events come from the panel, else from a registration
};
struct EventCases {
    int32_t count;
    EventCase* Cases() { return reinterpret_cast<EventCase*>(this + 1); }
};
struct EventNodeRec {
    uint32_t occurrence;
    EventCases** cases;
    uint32_t ofCode[3];
    void (*done)(void* argument); // called after each event; may be null
    void* doneArgument;
};
static_assert(sizeof(EventCase) == 36 && sizeof(EventNodeRec) == 28);

constexpr MgErr kNoEventNodeErr = -1, kNoPanelErr = -26, kNoEventYetErr = -43;

extern "C" {

// Call at the beginning to create the queue, and at the end to destroy it; an event still being handled is then returned.
// Returns kArgErr.
MgErr EventNodeRTInit(void* unused, const EventNodeRec* node, uint32_t* queueInOut, OrNull<uint32_t*> queueInHandInOut, Bool32 begins);
// Finds the oldest event. Returns the number of the registration whose queue has it, from 1, or 0 for the node's own queue
// or if there is no event. *queueInOut receives the queue. *flags tells the source of a panel event: 1 the application, 2 a
// unit, 4 a panel item; 0 for other events.
int32_t GetPendingEventRTInfo(uint32_t* queueInOut, int32_t count, const uint32_t* registrations, DynEventRegHandle* registration, uint32_t* eventCode,
                              EventSource* source, uint32_t* flags, EventRef* ref);
// Returns the result of the case for the oldest event. The event stays in the queue until EventNodeDoneProcessing is called.
// Returns kNoEventYetErr if no case handles it (it stays in the queue then, too), or if the queue is empty and the time-out
// hasn't passed. Without a timer, an empty queue counts as timed out.
int32_t GetEventRTData(OrNull<DSHeader*> header, const EventNodeRec* node, uint32_t queue, void** data,
                       uint32_t registrationKeyOrNone, uint32_t timeoutHandlerOrNone);
// Ends the handling of an event, and wakes the clump that waits for this, if there is one.
MgErr EventNodeDoneProcessing(uint32_t queue, OrNull<const EventNodeRec*> node, uint32_t unused, uint32_t unused2, uint32_t unused3,
                              OrNull<QElement**> waiting, Bool32 skipsDone, uint32_t unused4);

}
