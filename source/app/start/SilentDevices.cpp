#include "app/start/SilentDevices.h"
#include "app/events/MainLoop.h"
#include "app/start/StartupSettings.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "diagnostics/DebugTools.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystemTable.h"
#include "external/DeviceCalls.h"
#include "external/DeviceManager.h"
#include "instruments/visa/VisaLibrary.h"
#include "net/Errands.h"
#include "platform/Tasks.h"
#include "units/Gexon.h"
#include <algorithm>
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

// A clean-up may need a thread that doesn't come back.
static int32_t EndAfterAWhile(void*)
{
    constexpr uint32_t kPatience = 3000;
    ThSleep(kPatience);
    GetProcessEnd()();
    return 0;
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
    ThThread limit = nullptr;
    (void)ThThreadCreate(&limit, EndAfterAWhile, nullptr, "Quormex End Thread");
    LeaveOutsideCalls();
    LetCallVisa(kVisaOnlyItsEnd);
    CallCleanupProcs(nullptr);  // their files are closed
    SaveChangedSettings();
    ReleaseDbgInfoSettings(&gDbgInfoSettings);
    end();
}

void CloseDevicesElsewhere()
{
    (void)CodeOf([] {  // those that remain are closed with their manager
        for (const DevRef device : GetOpenDevices())
            SendOnErrand([=] { (void)DevClose(device); }, nullptr, ErrandFor::kDevices);
    });
}
