// Queues and notifiers exist while this service runs. Its stop ends those that are left, and wakes who waits for them.
#pragma once
#include "core/ServiceRegistry.h"

class NotifierMechFactory;
class QueueMechFactory;

IServiceObject* GetQueuesAndNotifiersService();

extern QueueMechFactory* g_QMF;      // null while the service is stopped
extern NotifierMechFactory* g_NMF;
extern uint32_t* g_NotifierSequenceCounter;
