// User events: a program creates one, sends values by it, and ends it. Each event structure that has registered for it gets a
// copy of each value. The routines that programs call check what they are given; no thread of theirs ever waits here.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"
#include "services/events/FiredEvent.h"
#include "types/core/DSTM.h"

extern "C" {

uint32_t UserEventCreate(OrNull<const DSTM*> map, int32_t tmi);  // its refnum; 0: no memory. It ends with the run that makes it
// kArgErr: no such event, or no value; kOthersEventErr; kMemErr; kMismatchedTypeErr
MgErr UserEventPost(void* unused, uint32_t refnum, OrNull<const DSTM*> map, int32_t tmi, OrNull<const void*> value, void* unused2);  // value: null for a type without data
MgErr UserEventDestroy(OrNull<void*> unused, uint32_t refnum);  // values that wait stay. kArgErr; kOthersEventErr
// The same for external code, which has no context: the value is one of the event's type.
OUTSIDE_API MgErr PostJQUserEvent(uint32_t refnum, OrNull<const void*> value);  // value: null for a type without data

}

// Fires an event of such a source; takes over the value, a block of DSNewPtr.
void OccurValueEvent(EventSource source, uint32_t refnum, const CountedPtr<UserEventTypeRec>& type, void* valueGivenAway, ClockTime time);  // value: a block of DSNewPtr

[[nodiscard]] MgErr InitUserEvents();  // kMemErr
void UninitUserEvents();
