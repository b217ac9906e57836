#include "app/start/SilentDevices.h"
#include "app/events/MainLoop.h"
#include "app/start/StartupSettings.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystemTable.h"
#include "external/DeviceCalls.h"
#include "external/DeviceManager.h"
#include "instruments/visa/VisaLibrary.h"
#include "net/Errands.h"
#include "units/Gexon.h"
#include <vector>

// Empty also when another clump runs: that one ends by itself.
static std::vector<QElement*> ClumpsAtDevices()
{
    std::vector<QElement*> clumps;
    bool doOthersRun = false;
    ForEachEContext([&](EContext* runner) {
        QElement* const clump = runner->OnUISystem() ? nullptr : runner->running.Get();
        if (clump && IsInDeviceCall(runner->task))
            clumps.push_back(clump);
        else
            doOthersRun = doOthersRun || clump;
    });
    return doOthersRun ? std::vector<QElement*>() : clumps;
}

static void Tell(const QElement* clump)
{
    const Gexon* const unit = clump->dataSpace ? clump->dataSpace->unit : nullptr;
    TellUser((unit ? unit->m_identity.FileName() : "A program") + " waits for a device that doesn't answer. The engine ends without it.", kDWarn);
}

void EndWithoutSilentDevices()
{
    const ProcessEnd end = GetProcessEnd();
    if (!end || !MainLoop_Default::Inst()->WasStopped())
        return;
    const std::vector<QElement*> clumps = ClumpsAtDevices();
    if (clumps.empty())
        return;
    std::ranges::for_each(clumps, Tell);
    LeaveOutsideCalls();
    LetCallVisa(kVisaOnlyItsEnd);
    CallCleanupProcs(nullptr);  // their files are closed
    SaveChangedSettings();
    ReleaseDbgInfoSettings(&gDbgInfoSettings);
    end();
}

void CloseDevicesElsewhere()
{
    for (const DevRef device : GetOpenDevices())
        (void)CodeOf([=] { SendOnErrand([=] { (void)DevClose(device); }, nullptr, ErrandFor::kDevices); });
}
