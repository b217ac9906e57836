/* How a program waits for user events and sends them. */
#pragma once
#include "unitfile/UnitCode.h"

enum { kSizeOfTwoCases = sizeof(struct EventCases) + 2 * sizeof(struct EventCase) };
struct EventWish {
    unsigned type, source, eventFlags, flags;
    DSTM* map;
    int refType;
    void* reservedA;
    void *refs, *formerRefs;
    unsigned callback;
    int parameterType;
    void* reservedB;
    void* parameter;
    unsigned parameterStays;
    void* extra;
    const char* name;
};
struct EventWishes {
    unsigned queue;
    int isForCallbacks, count;
    struct EventWish wishes[1];
};
enum { kUserEvents = 25, kValueEvent = 1000, kTimeoutEvent = 0x40000001, kEventValue = 13, kCallsUnit = 2 };

/* Makes the registration wait for this event only. */
static inline int WantEvent(unsigned* registration, unsigned* event, int refType, unsigned callback)
{
    struct EventWishes** info = DynEventAllocRegInfo(1, callback != 0, registration);
    if (!info)
        return kNoMemory;
    struct EventWish* wish = (*info)->wishes;
    wish->type = kValueEvent;
    wish->source = kUserEvents;
    wish->flags = callback ? kCallsUnit : 0;
    wish->map = gDataSpace->typeMap;
    wish->refType = refType;
    wish->formerRefs = wish->refs;
    wish->refs = event;
    wish->callback = callback;
    wish->parameterType = -1;
    return DynEventRegister(gDataSpace, *registration, info, 1, 0);
}
