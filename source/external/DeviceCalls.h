// Calls of outside code that wait for a device, or for a data feed's server. One that is silent or gone may keep its caller for good, and nobody can make him return. So
// the engine's end waits for them only for a while.
#pragma once
#include "core/Types.h"

// As long as it lives, the calling thread is inside one.
class DeviceCall {
public:
    DeviceCall();
    ~DeviceCall();
    DeviceCall(const DeviceCall&) = delete;
    DeviceCall& operator=(const DeviceCall&) = delete;

private:
    friend uint32_t DeviceCallOf(int32_t taskId);
    const int32_t m_task;
    uint32_t m_number;
    DeviceCall *m_next, *m_former = nullptr;
};
uint32_t DeviceCallOf(int32_t taskId);  // its number; 0: the task is in none
bool AnyDeviceCalls();

// For the engine's own program, which can end the process while calls are inside. In others the waits have no such limit.
using ProcessEnd = void (*)();
void SetProcessEnd(ProcessEnd end);
ProcessEnd GetProcessEnd();     // null: there is none
void BeginLastDeviceWaits();    // the limit begins
int32_t DeviceWaitLeft();       // in ms
