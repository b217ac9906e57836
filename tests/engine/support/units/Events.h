/* How a program waits for user events and sends them. */
#pragma once
#include "unitfile/UnitCode.h"

struct EventCases {
    int count;
    struct { int result; unsigned code[2], source, type, flags, item, codeToo, key; } cases[2];
};
struct EventNode {
    unsigned occurrence;
    struct EventCases** cases;
    unsigned code[3];
    void (*done)(void*);
    void* argument;
};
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

void** RT_ROUTINE(17, 2)(unsigned size);
int RT_ROUTINE(17, 0)(void* handle);
int RT_ROUTINE(1, 163)(int, struct EventNode*, unsigned* queue, unsigned* queueInHand, int begins);
int RT_ROUTINE(1, 164)(struct DSHeader*, struct EventNode*, unsigned queue, void*** event, unsigned key, unsigned timer);
int RT_ROUTINE(1, 165)(unsigned queue, struct EventNode*, int, int, int, struct QElement** waiting, int skipsDone, int);
int RT_ROUTINE(1, 189)(unsigned* queue, int count, unsigned* refnums, struct EventWishes*** info, unsigned* type, unsigned* source, unsigned* flags,
                       unsigned* ref);
struct EventWishes** RT_ROUTINE(1, 190)(int count, int isForCallbacks, unsigned* refnum);
int RT_ROUTINE(1, 191)(int count, unsigned* current, unsigned* observed, unsigned occurrence);
int RT_ROUTINE(1, 193)(struct DSHeader*, unsigned refnum, struct EventWishes**, int registers, int);
unsigned RT_ROUTINE(1, 194)(DSTM* map, int type);
int RT_ROUTINE(1, 196)(int, unsigned event, DSTM* map, int type, void* value, int);

/* Has the registration want that one event, and no other. */
static inline int WantEvent(unsigned* registration, unsigned* event, int refType, unsigned callback)
{
    struct EventWishes** info = RT_ROUTINE(1, 190)(1, callback != 0, registration);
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
    return RT_ROUTINE(1, 193)(gDataSpace, *registration, info, 1, 0);
}
