#include "external/DeviceCalls.h"
#include "core/threads/Lock.h"
#include "core/times/Clock.h"
#include "platform/Tasks.h"
#include <algorithm>

static constinit Lock<"device calls"> gLock;
static constinit DeviceCall* gFirst = nullptr;
static constinit uint32_t gLastNumber = 0;

DeviceCall::DeviceCall() : m_task(taskIdSelf()), m_begin(MilliSecs())
{
    const std::lock_guard hold(gLock);
    m_number = ++gLastNumber ? gLastNumber : ++gLastNumber;
    m_next = gFirst;
    if (m_next)
        m_next->m_former = this;
    gFirst = this;
}

DeviceCall::~DeviceCall()
{
    const std::lock_guard hold(gLock);
    (m_former ? m_former->m_next : gFirst) = m_next;
    if (m_next)
        m_next->m_former = m_former;
}

uint32_t DeviceCallOf(int32_t taskId, uint32_t leastMs)
{
    const std::lock_guard hold(gLock);
    const DeviceCall* call = gFirst;
    while (call && call->m_task != taskId)
        call = call->m_next;
    return call && MilliSecs() - call->m_begin >= leastMs ? call->m_number : 0;
}

bool AnyDeviceCalls()
{
    const std::lock_guard hold(gLock);
    return gFirst;
}

static constinit ProcessEnd gProcessEnd = nullptr;
static constinit uint32_t gLastWaitsBegan = 0;
static constinit bool gAreLastWaits = false;

void SetProcessEnd(ProcessEnd end) { gProcessEnd = end; }
ProcessEnd GetProcessEnd() { return gProcessEnd; }

void BeginLastDeviceWaits()
{
    gLastWaitsBegan = MilliSecs();
    gAreLastWaits = true;
}

int32_t DeviceWaitLeft()
{
    constexpr int32_t kLimit = 700;
    if (!gProcessEnd || !gAreLastWaits)
        return INT32_MAX;
    return std::max(0, kLimit - int32_t(MilliSecs() - gLastWaitsBegan));
}
