// Counts calls of outside code that wait for a device or for the server of a data feed. If the device is
// silent or disconnected, such a call may never return, and the engine can't interrupt it. So when the engine
// ends, it waits for these calls only for a limited time.
#pragma once
#include "core/Types.h"

// Marks the calling thread as being inside a device call for as long as the object exists.
class DeviceCall {
public:
    DeviceCall();
    ~DeviceCall();
    DeviceCall(const DeviceCall&) = delete;
    DeviceCall& operator=(const DeviceCall&) = delete;

private:
    friend uint32_t DeviceCallOf(int32_t taskId, uint32_t leastMs);
    const int32_t m_task;
    const uint32_t m_begin;
    uint32_t m_number;
    DeviceCall *m_next, *m_former = nullptr;
};
// Returns the number of the task's current device call; 0 if there is none, or if it has lasted less than `leastMs`.
uint32_t DeviceCallOf(int32_t taskId, uint32_t leastMs = 0);
bool AnyDeviceCalls();

// Sets the function that ends the process while device calls are still waiting. Only the engine's own program
// sets it. In other programs the engine waits for device calls without a limit.
using ProcessEnd = void (*)();
void SetProcessEnd(ProcessEnd end);
ProcessEnd GetProcessEnd();     // returns null if none is set
void BeginLastDeviceWaits();    // starts the time limit
int32_t DeviceWaitLeft();       // returns the remaining time in ms
