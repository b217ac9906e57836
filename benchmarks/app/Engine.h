// The engine with all its services up, in the process of the benchmark; made once, and stopped before the process ends.
#pragma once
#include "app/interfaces/JQMGAppInterface.h"
#include "app/start/StartUp.h"

class StartedServices {
public:
    StartedServices() { m_err = m_core.Start() ? kFailureErr : m_support.Start(); }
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

// What loads and runs units, too.
inline MgErr StartApplication()
{
    static struct Application {
        Application()
        {
            gMGApp = JQMGAppInterfaceGet();
            err = StartCoreAndSupport() ? kFailureErr : steps.Start();
        }
        ~Application() { steps.Stop(); }
        StartSequence steps{AppSteps()};
        MgErr err;
    } application;
    return application.err;
}
