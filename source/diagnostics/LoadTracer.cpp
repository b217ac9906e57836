/*
 * Writes one tab-separated line with a millisecond timestamp for each load phase reported to it.
 * The service opens the log in Init, if the setting asks for it, and closes it in Uninit. The open
 * output is also the switch: before Start and after Stop, Trace does nothing.
 */
#include "diagnostics/LoadTracer.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/UnixFileLoc.h"
#include "text/times/TimeManager.h"

LoadTracer gLoadTracer;

void LoadTracer::Start(const char* fileName)
{
    std::unique_ptr<FileLoc> location(NewUnixFileLoc(kFileLocTrace, fileName, false));
    DBG_REPORT(kDPrintf, "Writing File Load Timing Log to " << location->FullPathAsCStr());
    m_output.reset(NewStringOutputFile(*location));
    m_output->Open(StringOutput::kNewFile);
}

void LoadTracer::Trace(const char* phase, const char* fileName)
{
    if (m_output)
        m_output->PrintData("File:\t%s\tPhase:\t%s\tTimestamp:\t%d\n", fileName, phase, int32_t(MilliSecs()));
}

void LoadTracer::Stop() { m_output.reset(); }

namespace {

class LoadTracerService : public BasicService {
public:
    LoadTracerService() : BasicService("LoadTracer", {}) {}

    MgErr Init() override
    {
        // Start returns void, so the comma operator supplies the lambda's result.
        return ReadSetting("dumpLoadLog") ? CodeOf([] { return gLoadTracer.Start("LoadTrace.txt"), kNoErr; }) : kNoErr;
    }
    MgErr Uninit() override
    {
        gLoadTracer.Stop();
        return kNoErr;
    }
};

}  // namespace

IServiceObject* GetLoadTracerService()
{
    static LoadTracerService service;
    return &service;
}
