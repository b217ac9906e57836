// The engine with all its services up, in the process of the benchmarks. All share one: it is started when first needed, and
// stopped before the process ends.
#pragma once
#include "app/AppInfo.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "app/events/WEventQueue.h"
#include "app/events/Window.h"
#include "app/interfaces/JQMGAppInterface.h"
#include "app/start/StartUp.h"
#include "support/PrefFile.h"
#include "support/TempRoot.h"
#include <benchmark/benchmark.h>

// Its files.
inline std::filesystem::path EngineRoot()
{
    static const TempRoot root;
    (void)SetRootFolder(root.HostPath().c_str());  // others may have had a folder of their own meanwhile
    return root.HostPath();
}

class StartedServices {
public:
    StartedServices()
    {
        (void)EngineRoot();
        // Without them the engine would warn of open doors, and of a port that another engine has.
        PutPrefs("[jqrt]\nRTTarget.TcpAccess=\"+127.0.0.1\"\nRT_FPProtocol.Port=0\n");
        m_err = m_core.Start() ? kFailureErr : m_support.Start();
    }
    ~StartedServices()
    {
        m_support.Stop();
        m_core.Stop();
    }
    MgErr Error() const { return m_err; }

private:
    StartSequence m_core{CoreSteps()}, m_support{SupportSteps()};
    MgErr m_err;
};

inline MgErr StartCoreAndSupport()
{
    static StartedServices services;
    return services.Error();
}

// What loads and runs units, too. False: it did not start.
inline bool StartEngine()
{
    (void)EngineRoot();
    static struct Application {
        Application()
        {
            SetAppFileName("/c/fq-rt/engine.out");
            gMGApp = JQMGAppInterfaceGet();
            err = StartCoreAndSupport() ? kFailureErr : steps.Start();
            gAppInitialized = 1;  // events wait until then
            for (WEvent endOfLaunch; WGetNextEvent(&endOfLaunch);) {  // it would only print a welcome between the results
            }
        }
        ~Application() { steps.Stop(); }
        StartSequence steps{AppSteps()};
        MgErr err;
    } application;
    WSetEventProc(wAPPWIND, JQMainEventProc);
    return !application.err;
}

// The same, and the state says so.
inline bool StartEngine(benchmark::State& state)
{
    if (StartEngine())
        return true;
    state.SkipWithError("the engine did not start");
    return false;
}

// Runs the main loop until it is so.
template <class Condition> void RunUntil(Condition condition)
{
    while (!condition()) {
        RunIdleStep(true);
        if (condition())
            break;
        (void)GetOSEventProcessor()->HandleEvent(true, nullptr);
    }
}
