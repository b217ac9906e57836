/*
 * Runs the steps of a table in order and notes each success, so that Stop can undo exactly those,
 * newest first. Start leaves earlier steps running after a failure, so its caller still has to
 * call Stop.
 */
#include "app/start/StartSequence.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"

StartStep ServiceStep(IServiceObject* service, OnStartError onError)
{
    return {service->GetName(), [service] { return service->Init(); }, [service] { (void)service->Uninit(); }, onError, service};
}

MgErr StartSequence::Start()
{
    m_failed = nullptr;
    m_started.clear();
    for (const StartStep& step : m_steps) {
        const MgErr err = CodeOf(step.start);
        if (err == kNoErr) {
            // Points into m_steps, so that vector must not change until Stop has emptied this
            // list.
            m_started.push_back(&step);
            continue;
        }
        DBG_REPORT(kDPrintf, step.name << " did not start, error " << err);
        if (step.onError == kStopStart) {
            m_failed = step.name;
            return m_error = err;
        }
    }
    return kNoErr;
}

void StartSequence::Stop()
{
    const LettingGo reserve;
    for (; !m_started.empty(); m_started.pop_back())
        if (m_started.back()->stop)
            (void)CodeOf(m_started.back()->stop);  // after an error the other services are stopped all the same
}
