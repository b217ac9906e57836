// The service that starts and stops the event oracle and the refnums of events, and what other folders need from it.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/times/Clock.h"
#include "services/events/EventOracle.h"
#include "services/queues/Notifiers.h"

IServiceObject* GetEventService();

INotifierEvents* GetNotifierEvents();  // passes notifications on to event structures that have registered for them

// Fires an event of a session, and returns whether any queue received it. Takes ownership of the data, a block of DSNewPtr.
bool CreateAndOccurEvent(ClockTime time, EventSource source, uint32_t eventCode, void* dataGivenAway, uint32_t session, const TDRCluster& dataType,
                         const RefObject* object);
