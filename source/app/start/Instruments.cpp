#include "app/start/Instruments.h"
#include "app/start/SilentDevices.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "exec/calls/ResetList.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ESystem.h"
#include "external/DeviceCalls.h"
#include "external/DeviceManager.h"
#include "instruments/ImageSessions.h"
#include "instruments/gpib/GPIBBoards.h"
#include "instruments/visa/VisaOpening.h"
#include "instruments/visa/VisaSearch.h"
#include "net/Errands.h"
#include <atomic>
#include <memory>
#include <optional>

// -- Requests of the old kind, which continue while their programs run

// Aborts a request whose program was stopped. The program's memory may be reused once the main loop has run
// again, so this waits for the driver, but for a second at most.
static void AbortAtStop(void* block)
{
    constexpr uint32_t kPatience = 1000;
    const uint32_t begin = MilliSecs();
    (void)CodeOf([=] {
        const auto isDone = std::make_shared<std::atomic<bool>>(false);
        SendOnErrand([=] { DevAbortOfStopped(static_cast<DevParamBlock*>(block)), *isDone = true; }, nullptr, ErrandFor::kDevices);
        while (!*isDone && MilliSecs() - begin < kPatience)
            ThSleep(1);
    });
}

static constexpr DevicePrograms kDevicePrograms = {.isStopped = IsCurrentClumpStopped,
                                                   .begins = [](DevParamBlock* block) { (void)RTSetCleanupProc(AbortAtStop, block, kCleanupOnReset); },
                                                   .ends = [](DevParamBlock* block) { (void)RTSetCleanupProc(AbortAtStop, block, kCleanupRemove); }};

// -- Start and end

static constinit std::optional<ClockTime> gEndBegan;

// Called once a second for each program that was stopped long ago, so with several programs the next call may come at once.
static void EndLongCalls()
{
    constexpr uint32_t kAlmostASecond = 900, kAMinute = 60'000;
    static constinit ClockTime lastHelp = 0;
    const ClockTime now = MilliSecs();
    const bool isTooLate = gEndBegan && now - *gEndBegan > kAMinute;  // a program may ask a silent instrument again and again
    if (!isTooLate && VisaEndCallsForResets())
        lastHelp = now;
    else if (now - lastHelp > kAlmostASecond && (isTooLate || !HaveStoppedLastSteps()))
        EndWithoutSilentDevices(isTooLate ? 1000 : 2500);  // many calls end by themselves after 2 s
}

MgErr StartInstruments()
{
    MgErr err = VisaMgrInit();
    if (!err)
        err = GPIBInit();
    if (!err)
        err = OculRegistryInit();
    if (err)
        return err;
    gEndBegan.reset();
    SetDevicePrograms(&kDevicePrograms);
    SetLongResetHook(EndLongCalls);
    BeginGuardOfMainThread();
    Component<ITagResources>::Provide(GetVisaTagResources());
    return kNoErr;
}

void EndInstrumentWaits()
{
    gEndBegan = MilliSecs();
    VisaMgrEndWaits();
}

void StopInstruments()
{
    Component<ITagResources>::Provide(nullptr);
    SetLongResetHook(nullptr);
    SetDevicePrograms(nullptr);
    BeginLastDeviceWaits();
    CloseDevicesElsewhere();
    OculRegistryUninit();
    GPIBUninit();
    VisaMgrUninit();
    EndGuardOfMainThread();
}
