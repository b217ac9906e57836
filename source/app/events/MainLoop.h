// The event loop of the start-up thread. It waits for work, handles events from other threads, and lets the
// application do its pending work. Some of that work doesn't wake the loop, so the loop never waits for long.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include <atomic>

class MainEventLoop {
public:
    virtual int32_t Run() = 0;                  // returns the exit code of the last Stop
    // Ends the loop within one pass. Any thread may call. The stop remains in effect until CancelStop, so
    // that no event loop runs after this one has ended.
    virtual void Stop(int32_t exitCode) = 0;
    virtual bool IsRunning() = 0;
    virtual bool IsStopping() = 0;
    virtual void CancelStop() = 0;
    virtual ~MainEventLoop() = default;
};

class MainLoop_Default : public MainEventLoop {
public:
    static MainLoop_Default* Inst() { return GetModularizationInterface<MainLoop_Default>(); }

    int32_t Run() override;
    void Stop(int32_t exitCode) override;
    bool IsRunning() override { return m_running; }
    bool IsStopping() override { return m_stopping && !m_unitWaits; }
    void CancelStop() override { m_stopping = false; }
    bool WasStopped() const { return m_stopping; }
    // Begins a wait of the main thread for units to end. Units need posted events to end, so nested event
    // loops continue during the wait, even after Stop.
    void BeginUnitWait() { m_unitWaits++; }
    bool EndUnitWait() { return --m_unitWaits == 0; }  // returns true if this was the outermost wait

private:
    std::atomic<int32_t> m_exitCode = 0;
    std::atomic<bool> m_running = false;
    std::atomic<bool> m_stopping = false;
    std::atomic<int32_t> m_unitWaits = 0;
};

// Makes one pass over events, occurrences and pending work, at the next nesting level. If `background` is set,
// also runs a slice of background execution.
void RunIdleStep(bool background);

// Waits for work and for data on network connections. The application's background work limits how long.
class OSEventProcessor : public BasicService {
public:
    OSEventProcessor();
    MgErr HandleEvent(bool wait, OrNull<int32_t*> result);

private:
    int32_t MsToWait() const;

    int32_t m_accurateTimer = 0;
};
inline OSEventProcessor* GetOSEventProcessor() { return GetModularizationInterface<OSEventProcessor>(); }

IServiceObject* AppMessageManagerService();
