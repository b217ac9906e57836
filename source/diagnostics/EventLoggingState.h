// State of the event recording, for EventLogReader.
#pragma once
#include "core/threads/ThMutex.h"

// Holds the lock that guards the event log. Converts to true while event logging is initialised.
class EventLoggingLock {
public:
    EventLoggingLock();
    explicit operator bool() const;

private:
    ThMutexHolder m_holder;
};

// Call the functions that follow only while holding EventLoggingLock.
bool EventLoggingIsOn();
int32_t EventLogCapacity();        // the largest number of bytes that the ring buffer holds
uint32_t EventLogFirstHighWord();  // high word of the time stamps when recording started
