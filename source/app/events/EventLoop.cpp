#include "app/events/EventLoop.h"
#include "app/events/MainLoop.h"
#include "app/interfaces/JQMainImports.h"
#include "exec/interfaces/IJQManager.h"
#include <optional>

int32_t gNestingLevel;
int32_t gProxyRootLoop;
constinit std::atomic<uint32_t> gLoopPasses = 0;

EventLoop_Default* EventLoop_Default::Inst()
{
    static EventLoop_Default instance;
    return &instance;
}

int32_t EventLoop_Default::Run(Bool32 wait, Bool32 handleOS)
{
    MainLoop_Default* mainLoop = MainLoop_Default::Inst();
    while (m_running && !mainLoop->IsStopping()) {
        MgErr err = GetOSEventProcessor()->HandleEvent(wait && handleOS, nullptr);
        if (mainLoop->IsStopping())
            break;
        RunIdleStep(err == kNoErr);
        if (err == kNoErr && !wait)
            m_running = false;
    }
    m_running = true;
    return m_exitCode;
}

void EventLoop_Default::Stop(int32_t exitCode)
{
    m_running = false;
    m_exitCode = exitCode;
}

int32_t WMainLoop(Bool32 wait, Bool32 handleOS) { return EventLoop_Default::Inst()->Run(wait, handleOS); }
void WQuitNestedMainLoop() { EventLoop_Default::Inst()->Stop(0); }

void PumpMessages(Bool32 handleOS)
{
    std::optional<UnitWait> loopsGoOn;  // declared after the stop: the unit may need running loops to end
    if (MainLoop_Default::Inst()->WasStopped() && gJQMainImports.resetCallingUnit && gJQMainImports.resetCallingUnit())
        loopsGoOn.emplace();
    EventLoop_Default::Inst()->Run(0, handleOS);
}

int32_t WGetNestingLevel() { return gNestingLevel; }
bool WIsAtRootLevel() { return gNestingLevel < 2; }

void WProxyRootLoop(bool enter, int32_t* savedLevelInOut)
{
    if (enter) {
        *savedLevelInOut = gNestingLevel;
        gNestingLevel = 0;
        gProxyRootLoop++;
    } else {
        gProxyRootLoop--;
        gNestingLevel = *savedLevelInOut;
    }
}
