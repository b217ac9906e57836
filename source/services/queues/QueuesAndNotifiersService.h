// Queues and notifiers exist only while this service runs. Stopping it deletes all that are left, and wakes the clumps that
// wait for them.
#pragma once
#include "core/ServiceRegistry.h"

class NotifierMechFactory;
class QueueMechFactory;

IServiceObject* GetQueuesAndNotifiersService();

extern QueueMechFactory* g_QMF;      // null while the service is stopped
extern NotifierMechFactory* g_NMF;
extern uint32_t* g_NotifierSequenceCounter;
