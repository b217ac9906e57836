// The event structures of programs. One sleeps until its occurrence is set, finds the queue with the oldest event, its own or that
// of a registration, and the case that handles the event; then it gives the event back.
#pragma once
#include "services/events/EventRegistrations.h"
#include "services/events/FiredEvent.h"

struct EventCase {
    int32_t result;               // what the program knows the case by
    uint32_t ofCode[2];
    EventSource source;
    uint32_t type, flags;  // as in EventKind
    uint32_t panelItem;
    uint32_t ofCodeToo;
    uint32_t key;                 // 0: its events come from the panel, else from a registration
};
struct EventCases {
    int32_t count;
    EventCase* Cases() { return reinterpret_cast<EventCase*>(this + 1); }
};
struct EventNodeRec {
    uint32_t occurrence;
    EventCases** cases;
    uint32_t ofCode[3];
    void (*done)(void* argument); // after each event; may be null
    void* doneArgument;
};
static_assert(sizeof(EventCase) == 36 && sizeof(EventNodeRec) == 28);

constexpr MgErr kNoEventNodeErr = -1, kNoPanelErr = -26, kNoEventYetErr = -43;

extern "C" {

// Begins with a queue, or ends: then the event in hand, if any, is given back. kArgErr
MgErr EventNodeRTInit(void* unused, const EventNodeRec* node, uint32_t* queueInOut, OrNull<uint32_t*> queueInHandInOut, Bool32 begins);
// From 1, the registration whose queue has the oldest event; 0: the node's own queue, or there is none. The queue goes to *queueInOut.
// flags: whose panel events these are: 1 the application's, 2 a unit's, 4 a panel item's; 0 for other sources.
int32_t GetPendingEventRTInfo(uint32_t* queueInOut, int32_t count, const uint32_t* registrations, DynEventRegHandle* registration, uint32_t* eventCode,
                              EventSource* source, uint32_t* flags, EventRef* ref);
// The case's result. The event stays in the queue until EventNodeDoneProcessing, also when no case handles it (kNoEventYetErr, as for
// an empty queue whose time has not run out). Without a timer, an empty queue has timed out.
int32_t GetEventRTData(OrNull<DSHeader*> header, const EventNodeRec* node, uint32_t queue, void** data,
                       uint32_t registrationKeyOrNone, uint32_t timeoutHandlerOrNone);
// Wakes the clump that waits, if there is one.
MgErr EventNodeDoneProcessing(uint32_t queue, OrNull<const EventNodeRec*> node, uint32_t unused, uint32_t unused2, uint32_t unused3,
                              OrNull<QElement**> waiting, Bool32 skipsDone, uint32_t unused4);

}
