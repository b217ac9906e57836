// What the reader of the event log needs of the recording.
#pragma once
#include "core/threads/ThMutex.h"

// Holds the lock of everything that has to do with the log, and is true while event logging is initialised.
class EventLoggingLock {
public:
    EventLoggingLock();
    explicit operator bool() const;

private:
    ThMutexHolder m_holder;
};

// The log held, with the lock:
bool EventLoggingIsOn();
int32_t EventLogCapacity();        // the bytes that the ring buffer holds at most
uint32_t EventLogFirstHighWord();  // of the time stamps, when recording started
