// Nested event loops, which the start-up thread runs while it waits for something.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <atomic>

// Depth of event dispatching on the start-up thread. It is 1 while an event of the main loop is handled.
extern int32_t gNestingLevel;
extern int32_t gProxyRootLoop;  // number of nested loops that currently act as the root loop
extern std::atomic<uint32_t> gLoopPasses;  // of the main loop and all nested ones; other threads may read it

class NestingLevel {
public:
    NestingLevel() { gNestingLevel++; }
    ~NestingLevel() { gNestingLevel--; }
    NestingLevel(const NestingLevel&) = delete;
    NestingLevel& operator=(const NestingLevel&) = delete;
};

class EventLoop {
public:
    virtual int32_t Run(Bool32 wait, Bool32 handleOS) = 0;  // makes a single pass if `wait` is 0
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

// Handles events; call while the main thread waits for something. If the engine is to end, stops the unit
// that the main thread has called.
void PumpMessages(Bool32 handleOS);

extern "C" {
OUTSIDE_API int32_t WMainLoop(Bool32 wait, Bool32 handleOS);
OUTSIDE_API void WQuitNestedMainLoop();
OUTSIDE_API int32_t WGetNestingLevel();
bool WIsAtRootLevel();
void WProxyRootLoop(bool enter, int32_t* savedLevelInOut);  // call first with `enter` set, later with it unset and the same savedLevel
}
