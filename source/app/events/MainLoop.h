// The start-up thread's loop: it waits for work, handles what other threads posted, and lets the application
// do its pending work. Some of that calls nobody: so no wait is long.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include <atomic>

class MainEventLoop {
public:
    virtual int32_t Run() = 0;                  // the exit code of the last Stop
    // From any thread; takes effect within one pass. It holds until CancelStop, so that nothing runs behind the loop.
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
    // Units end by posted events: while the main thread waits for some, nested loops go on behind the stop.
    void BeginUnitWait() { m_unitWaits++; }
    bool EndUnitWait() { return --m_unitWaits == 0; }  // whether it was the outermost wait

private:
    std::atomic<int32_t> m_exitCode = 0;
    std::atomic<bool> m_running = false;
    std::atomic<bool> m_stopping = false;
    std::atomic<int32_t> m_unitWaits = 0;
};

// One pass over events, occurrences and pending work, one nesting level deeper; with background set also a slice
// of background execution.
void RunIdleStep(bool background);

// Waits for work and for the connections' sockets: as long as the application's background work allows.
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
