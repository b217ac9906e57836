// The event oracle and the refnums of events, from start to end; and what other folders want of them.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/times/Clock.h"
#include "services/events/EventOracle.h"
#include "services/queues/Notifiers.h"

IServiceObject* GetEventService();

INotifierEvents* GetNotifierEvents();  // for those who have registered for notifiers

// An event of a session. Takes over the data, a block of DSNewPtr. Whether somebody gets it.
bool CreateAndOccurEvent(ClockTime time, EventSource source, uint32_t eventCode, void* dataGivenAway, uint32_t session, const TDRCluster& dataType,
                         const RefObject* object);  // data: a block of DSNewPtr
