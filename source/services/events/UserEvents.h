// User events: a program creates an event, sends values with it, and destroys it. Each event structure that has registered
// for it receives a copy of each value. The functions that programs call check their arguments. They never wait.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"
#include "services/events/FiredEvent.h"
#include "types/core/DSTM.h"

extern "C" {

// Returns the event's refnum, or 0 if there is no memory. The event is destroyed when the run that created it ends.
uint32_t UserEventCreate(OrNull<const DSTM*> map, int32_t tmi);
// Sends a value, which may be null if the event's type has no data. Returns kArgErr if the event or the value doesn't exist,
// or else kOthersEventErr, kMemErr or kMismatchedTypeErr.
MgErr UserEventPost(void* unused, uint32_t refnum, OrNull<const DSTM*> map, int32_t tmi, OrNull<const void*> value, void* unused2);
// Values that were already sent are still delivered. Returns kArgErr or kOthersEventErr.
MgErr UserEventDestroy(OrNull<void*> unused, uint32_t refnum);
// Sends a value for external code, which has no context. The value must have the event's type; it may be null if that type
// has no data.
OUTSIDE_API MgErr PostJQUserEvent(uint32_t refnum, OrNull<const void*> value);

}

// Fires an event of the given source. Takes ownership of the value, a block of DSNewPtr.
void OccurValueEvent(EventSource source, uint32_t refnum, const CountedPtr<UserEventTypeRec>& type, void* valueGivenAway, ClockTime time);

[[nodiscard]] MgErr InitUserEvents();  // kMemErr
void UninitUserEvents();
