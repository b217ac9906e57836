/*
 * Carries an engine run from the first start step to the last stop. RunEngine starts the core and
 * support steps; RunApp then sends kWEventAppInit to the application window, runs the main loop if
 * no error came back, and sends kWEventAppExit. AppInitialize and AppUninitialize start and stop
 * the third table through gAppSequence, which points to a local of RunEngine and is null outside
 * it. WQuit and QuitBecause end a run by stopping the main loop.
 */
#include "app/start/StartUp.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "app/events/BGAppTask.h"
#include "app/events/EventLoop.h"
#include "app/interfaces/JQMGAppInterface.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "app/events/WEventQueue.h"
#include "app/events/WTimers.h"
#include "app/events/Window.h"
#include "app/start/SettingsCheck.h"
#include "config/BadSettings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include <atomic>
#include <string>
#include <utility>

int32_t gJQReady = -1;
int32_t gAppInitialized;
MgErr gAppInitializeErr;
static StartFailure gStartFailure;
static StartSequence* gAppSequence;

StartFailure GetStartFailure() { return gStartFailure; }

static void SendToApp(int32_t what)
{
    WEvent event;
    event.what = what;
    event.window = wAPPWIND;
    WSendEvent(event);
}

// Repeats a quit request that was held back while the application initialised. A timer calls it.
static void ReplayQuitRequest()
{
    // The purge both removes the requests that were held back and counts them; with none, nothing
    // is repeated.
    if (WPurgeEventsOfType(kWEventQuit) == 0)
        return;
    gJQClientExiting = 0;
    WStartTimer(wAPPWIND, 10, kQuitAgainTimer);
}

void AppInitialize()
{
    gJQReady = 0;
    const MgErr err = CodeOf([] { return gAppSequence->Start(); });
    if (err)
        gAppInitializeErr = err;
    // Set after a failed start too, so that SendAppExitEvent still sends its event and the steps
    // that did start can be stopped.
    gAppInitialized = 1;
    ReplayQuitRequest();
    GetBGAppTask()->Trigger();
    gJQReady = err ? -1 : 2;
}

void AppUninitialize()
{
    const int32_t wasExiting = SetAppExiting(1);  // events posted from now on may never be handled
    gAppSequence->Stop();
    SetAppExiting(wasExiting);
}

static MgErr StartAppInit()
{
    if (gAppInitialized)
        return gAppInitializeErr;
    WSetEventProc(wAPPWIND, JQMainEventProc);
    SendToApp(kWEventAppInit);
    WPurgeEventsOfType(kWEventAppInit);
    return gAppInitializeErr;
}

static void SendAppExitEvent()
{
    if (!gAppInitialized)
        return;
    SendToApp(kWEventAppExit);
    gAppInitialized = 0;
}

static std::atomic<const char*> gWhyItEnds = nullptr;

static void TellWhyItEnds()
{
    // The exchange empties the reason, so it is told once and a later engine in this process
    // doesn't repeat it.
    if (const char* const why = gWhyItEnds.exchange(nullptr))
        (void)CodeOf([=] { TellUser(std::string("The engine ends: ") + why, kDPrintf); });  // without memory it ends all the same
}

static MgErr RunApp(StartSequence& support)
{
    if (const MgErr err = support.Start())
        return err;
    // CodeOf catches exceptions from the start and the main loop, so the code after it runs in
    // that case too.
    const MgErr err = CodeOf([] {
        const MgErr startErr = StartAppInit();
        if (!startErr) {
            MainLoop_Default::Inst()->Run();
            TellWhyItEnds();
        }
        return startErr;
    });
    // Sent even if the start failed between two steps, since services that have started would otherwise stay
    // for the next engine.
    SendAppExitEvent();
    return err;
}

static StartFailure FirstFailure(std::initializer_list<const StartSequence*> sequences)
{
    for (const StartSequence* sequence : sequences)
        if (sequence->FailedStep())
            return {sequence->FailedStep(), sequence->Error()};
    return {};
}

MgErr RunEngine(std::vector<StartStep> coreSteps, std::vector<StartStep> supportSteps, std::vector<StartStep> appSteps)
{
    StartSequence core(std::move(coreSteps)), support(std::move(supportSteps)), app(std::move(appSteps));
    gAppSequence = &app;
    gAppInitializeErr = kNoErr;
    static bool hasRun;
    if (std::exchange(hasRun, true))
        // Cancels a stop requested after an earlier engine in this process had ended. A stop requested before
        // the first engine starts still counts.
        MainLoop_Default::Inst()->CancelStop();
    MgErr err = core.Start();
    if (!err) {
        err = CodeOf([&] { return RunApp(support); });
        // Also needed when support.Start failed, because the steps before the failed one are still
        // up.
        support.Stop();
    }
    core.Stop();
    gStartFailure = FirstFailure({&core, &support, &app});
    if (err && !gStartFailure.err)
        gStartFailure.err = err;  // an error between two steps
    gAppSequence = nullptr;
    gJQReady = -1;
    return err;
}

int32_t EmbeddedAppRun(const char* appPath)
{
    SetDbgOutputHandler(CallDbgInfo);
    SetBadSettingHandler(TellOfBadSetting);
    SetAppFileName(appPath);
    if (!appPath[0])
        DBG_REPORT(kDAbort, "Empty appFileName sent to MGInitAppGlobals.");
    gMGApp = JQMGAppInterfaceGet();
    const MgErr err = CodeOf([] { return RunEngine(CoreSteps(), SupportSteps(), AppSteps()); });
    ReleaseDbgInfoSettings(&gDbgInfoSettings);
    return err != kNoErr;
}

int32_t WQuit()
{
    MainLoop_Default::Inst()->Stop(0);
    return AppInst()->isTopLevel;
}

void QuitBecause(const char* why)
{
    // Stored before the stop, so that TellWhyItEnds finds it when the loop returns. Only the
    // pointer is kept, so the text has to live until then, as a string literal does. A later call
    // replaces the reason.
    gWhyItEnds = why;
    (void)WQuit();
}
