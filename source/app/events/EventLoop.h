// The event loop within the event loop: the start-up thread runs it while it waits for something.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

// How deep the start-up thread is in event dispatching. At 1 it handles an event of the main loop.
extern int32_t gNestingLevel;
extern int32_t gProxyRootLoop;  // how many nested loops stand in for the root loop

class NestingLevel {
public:
    NestingLevel() { gNestingLevel++; }
    ~NestingLevel() { gNestingLevel--; }
    NestingLevel(const NestingLevel&) = delete;
    NestingLevel& operator=(const NestingLevel&) = delete;
};

class EventLoop {
public:
    virtual int32_t Run(Bool32 wait, Bool32 handleOS) = 0;  // without waiting: one pass
    virtual void Stop(int32_t exitCode) = 0;
    virtual ~EventLoop() = default;
};

class EventLoop_Default : public EventLoop {
public:
    static EventLoop_Default* Inst();
    int32_t Run(Bool32 wait, Bool32 handleOS) override;
    void Stop(int32_t exitCode) override;

private:
    int32_t m_exitCode = 0;
    bool m_running = true;
};

// While the main thread waits for something. When the engine is to end, the unit that it has called is stopped.
void PumpMessages(Bool32 handleOS);

extern "C" {
OUTSIDE_API int32_t WMainLoop(Bool32 wait, Bool32 handleOS);
OUTSIDE_API void WQuitNestedMainLoop();
OUTSIDE_API int32_t WGetNestingLevel();
bool WIsAtRootLevel();
void WProxyRootLoop(bool enter, int32_t* savedLevelInOut);  // leaving takes back what entering saved
}
