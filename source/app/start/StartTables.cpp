// The components of the engine, in the order in which they start. A new component gets a line here;
// docs/start.md says where it belongs.
#include "app/AppState.h"
#include "app/callbacks/GencodeModules.h"
#include "app/clients/JQClient.h"
#include "app/events/DialogService.h"
#include "app/events/EventLoop.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "app/events/PendingWork.h"
#include "app/events/UnhandledErrors.h"
#include "app/events/WEventQueue.h"
#include "app/events/Window.h"
#include "app/events/WTimers.h"
#include "app/folders/NamedPaths.h"
#include "app/folders/StandardFolders.h"
#include "app/interfaces/JQClassInstance.h"
#include "app/interfaces/JQMainImports.h"
#include "app/interfaces/JQMainInterface.h"
#include "app/interfaces/JQManagerInterface.h"
#include "app/interfaces/JQMGAppInterface.h"
#include "app/interfaces/OleService.h"
#include "app/start/ContextStart.h"
#include "app/start/EndOfLaunch.h"
#include "app/start/HostProtocol.h"
#include "app/start/Instruments.h"
#include "app/start/Panels.h"
#include "app/start/PrinterStart.h"
#include "app/start/RemoteCalls.h"
#include "app/start/SettingsCheck.h"
#include "app/start/SlowCallsStart.h"
#include "app/start/QuitPath.h"
#include "app/start/StartUp.h"
#include "app/start/StartupSettings.h"
#include "app/start/TypeDescStart.h"
#include "app/start/UnitExecution.h"
#include "app/start/UnitLauncher.h"
#include "app/start/Watching.h"
#include "app/texts/ErrorFolders.h"
#include "app/texts/ResourceService.h"
#include "app/texts/StatusLog.h"
#include "config/CPUInformation.h"
#include "config/CfgTokens.h"
#include "config/ConfigCoreTypes.h"
#include "config/ConfigManager.h"
#include "config/ConfigUITypes.h"
#include "config/HardWaitBehavior.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "context/ContextService.h"
#include "core/DebugStream.h"
#include "core/FloatingPointSupport.h"
#include "core/JQExcept.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/CountDown.h"
#include "core/signals/Notifier.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Atomic.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "core/threads/TimerImports.h"
#include "diagnostics/DebugTools.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "diagnostics/errors/Language.h"
#include "diagnostics/LoadTracer.h"
#include "diagnostics/MemoryFullInfo.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/notices/KQNotifications.h"
#include "exec/panel/OwnValues.h"
#include "exec/systems/BackgroundExec.h"
#include "exec/systems/ESystem.h"
#include "external/DeviceManager.h"
#include "external/ExtCode.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "headless/AppSwitches.h"
#include "components/LaterWork.h"
#include "headless/Unattended.h"
#include "host/connection/RTProtocol.h"
#include "instruments/TargetTagService.h"
#include "linker/graph/LinkTable.h"
#include "loading/InstanceLoading.h"
#include "loading/PathRedirection.h"
#include "loading/containers/ArchiveComponent.h"
#include "net/MachineAliases.h"
#include "server/AccessSettings.h"
#include "net/AccessLists.h"
#include "net/MainWait.h"
#include "net/MessageConnection.h"
#include "net/NConn.h"
#include "net/ServiceLocator.h"
#include "objects/IsARefnum.h"
#include "objects/ObjManagers.h"
#include "objects/RefObject.h"
#include "panels/RemotePanelInterface.h"
#include "platform/Modules.h"
#include "server/AppServerExec.h"
#include "server/web/WebServerModule.h"
#include "services/queues/QueuesAndNotifiersService.h"
#include "services/fifos/RTFifos.h"
#include "services/files/FileOpening.h"
#include "services/references/DataValueRefs.h"
#include "services/scripts/ScriptServer.h"
#include "services/vantrel/FileRefs.h"
#include "services/events/EventService.h"
#include "text/SupportManager.h"
#include "text/times/TimeManager.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "units/interfaces/ExecKQ.h"
#include "units/interfaces/GexonInterface.h"
#include "units/clones/KQClones.h"
#include "units/KQReservation.h"
#include "units/testset/TestSetCleanup.h"
#include "variables/VariableComponent.h"
#include "variables/feeds/FeedlinkService.h"
#include "variables/feeds/FeedModule.h"
#include "variables/feeds/UserSessions.h"
#include <algorithm>

static MgErr GetDefault(uint32_t type, OrNull<ConstPStr> name, void* value) { return CfgGetDefault(type, name, value); }

// Callers get an empty path while RTTarget.LaunchAppAtBoot is off. The error of the second read is
// dropped, so they don't learn why a path is missing.
static std::string StartupAppSetting()
{
    std::string path;
    if (ReadSetting("RTTarget.LaunchAppAtBoot"))
        (void)CfgGetDefault(kCfgStdString, CfgToken(kApplicationPathSetting), &path);
    return path;
}

// Gives the lower layers the functions that they need from higher layers.
static MgErr HandOver()
{
    // These assignments only store function pointers. That is why the core steps can name config
    // functions here, although ConfigManagerService starts later, in SupportSteps. A call through
    // them before then would reach the configuration too early.
    gTimerImports = {GetHardWaitVeryHigh, GetHardWaitTimeCritical, GetDefault};
    gSupportImports = {FEmptyPath, FNotAPath, FDestroyPath, GetDefault};
    gStartupAppSetting = StartupAppSetting;
    // The setting is read at each call of the lambda, not now, so settings that become known later
    // in the start still count.
    SetMayUnloadProc([] { return !GetSetting("inhibitDLLUnload"); });
    Component<IJQMain>::Provide(GetJQMainInterface());
    Component<IJQManager>::Provide(GetJQManagerInterface());
    Component<IExecKQ>::Provide(GetExecKQ());
    Component<IGexon>::Provide(GetGexonInterface());
    Component<IJQClone>::Provide(GetJQCloneInterface());
    Component<IKQReservation>::Provide(GetKQReservationInterface());
    Component<IKQStuff>::Provide(GetKQStuffInterface());
    Component<IRemotePanel>::Provide(GetRemotePanelInterface());
    Component<IKQServerSecurity>::Provide(GetKQServerSecurity());
    Component<IVarStorage>::Provide(GetVarStorage());
    Component<IScriptServers>::Provide(GetScriptServers());
    Component<IGeneratedCodeProfiler>::Provide(GetGeneratedCodeProfilerInterface());
    Component<INotifierEvents>::Provide(GetNotifierEvents());
    SetFeedClassCreator(CreateJQClassInstance);
    SetThMsgPumpHook(PumpMessages);
    return kNoErr;
}

static MgErr StartEventQueue()
{
    MgErr err = WInitEventQueue();
    if (!err)
        WSetEventFilterProc(JQDefaultEventFilterProc);
    return err;
}

// EmbeddedAppRun builds all three tables before the first step runs. The service getters and
// GetName are therefore called before memory, threads or settings have started, and a getter added
// to a table must not need them; work that does belongs in a start function. The core steps stop
// last, after the application and support steps.
std::vector<StartStep> CoreSteps()
{
    // No core step has kGoOn, so one failure ends the start. If MemoryManagerService fails, for
    // example, the four steps before it are stopped, beginning with
    // ProtectedAtomicOperationsService, and the support steps are never tried.
    return StartTable({
        ServiceStep(FloatingPointConstantsService()),
        ServiceStep(ThEventService()),
        ServiceStep(ThMutexService()),
        ServiceStep(ProtectedAtomicOperationsService()),
        ServiceStep(MemoryManagerService()),
        ServiceStep(TrackedMallocFreeService()),
        ServiceStep(UnixUserUtilService()),
        ServiceStep(PathManager_Service::Instance()),
        ServiceStep(FileManagerService()),
        {"imports", HandOver},
        {"processor information", [] { return CodeOf(InitCPUInformation); }, UninitCPUInformation},
        {"memory-full information", MemFullInfoInit, MemFullInfoUninit},
        {"event queue", StartEventQueue, [] { WDisposeEventQueue(); }},
    });
}

static void ReadMemorySwitches()
{
    // An absent setting leaves the switch as it is, which differs from a setting of false: false
    // calls MemSetMemoryChecking(false), while an absent memoryChecking makes no call. So when
    // ReadSettingsAnew runs this again, it changes just the switches that are set by then.
    if (const auto on = FindSetting("memoryChecking"))
        MemSetMemoryChecking(*on);
    if (const auto on = FindSetting("CheckHighWaterMarks"))
        MemSetCheckHighWaterMarks(*on);
}

static MgErr ReadMemorySettings()
{
    gMGConfigSettings = gMGConfigDefaults;
    ReadMemorySwitches();
    return kNoErr;
}

// Reads the settings again for components that started before the application's own settings were known.
static MgErr ReadSettingsAnew()
{
    // CodeOf returns an exception as an error, and the calls after it are skipped. If
    // ChooseDecimalPoint threw, for example, the hard-wait behaviour would keep the settings it
    // started with. The step has kGoOn, so the engine starts even then.
    return CodeOf([] {
        ReadDbgSwitches(&gDbgInfoSettings);
        ReadMemorySwitches();
        ChooseDecimalPoint();
        OrThrow(HardWaitBehaviorService()->Init());
    });
}

static void StopWindows()
{
    // User windows are closed while the window manager still works. This belongs to the last
    // support step, so it is the first of them to stop.
    WMgrCloseUserWindows();
    WMgrUninit();
}

static void StopOccurrences()
{
    // CDMgrFinish comes first, while the occurrence manager is still there. This pair of calls is
    // why the table writes the step out instead of using ServiceStep; it passes the service as the
    // last field so that its dependencies are still known.
    CDMgrFinish();
    (void)OccurrenceManagerService()->Uninit();
}

static constexpr PendingWork kExecution = {.importance = BackgroundExecImportant, .background = RunOwnUnits};

static MgErr StartExecution()
{
    // On an error nothing is registered yet, so the main loop can't reach execution code that
    // didn't start. This matters because StopExecution isn't called for a failed start.
    const MgErr err = InitExec();
    if (err)
        return err;
    RegisterPendingWork(&kExecution);
    RegisterTimerHandler(kNewDefaultsTimer, PutNewDefaults);
    return kNoErr;
}

static void StopExecution()
{
    // Takes back the timer handler and the pending work before UninitExec, in the reverse order of
    // the start. Otherwise the main loop could call PutNewDefaults or RunOwnUnits after execution
    // has been shut down.
    RegisterTimerHandler(kNewDefaultsTimer, nullptr);
    UnregisterPendingWork(&kExecution);
    UninitExec();
}

static MgErr PostEndOfLaunch()
{
    WEvent event;
    event.what = kWEventEndOfLaunch;
    event.window = wAPPWIND;
    // Needs the event queue, which the last core step makes. An error here fails the whole start,
    // because the step has the default kStopStart.
    return WQueueEvent(event, false, kOutermostLoop);
}

std::vector<StartStep> SupportSteps()
{
    // ConfigManagerService comes before the steps that read settings, such as "memory settings".
    // "status log" starts nothing: it is in the table only to fix the moment when EndStatusLog
    // runs, after the steps below it have stopped. A step with kGoOn that fails is left out of the
    // stop, so its service gets no Uninit without a successful Init.
    return StartTable({
        {"end of launch", PostEndOfLaunch},  // the main loop handles this before the events that the start steps have posted
        ServiceStep(ConfigManagerService()),
        ServiceStep(ConfigCoreTypesService()),
        ServiceStep(ThThreadService()),
        ServiceStep(ResourceManagerService()),
        ServiceStep(ConfigUITypesService()),
        {"memory settings", ReadMemorySettings},
        {"status log", [] { return kNoErr; }, EndStatusLog},  // ends before the paths service, which its path needs
        {"time manager", TimeMgrInit, nullptr, kGoOn},
        ServiceStep(DBGService(), kGoOn),
        {"start-up thread", [] { return ThInitStartUpThread(), kNoErr; }},
        ServiceStep(SupportManagerService()),
        ServiceStep(HardWaitBehaviorService(), kGoOn),
        {"OccurrenceManager", [] { return OccurrenceManagerService()->Init(); }, StopOccurrences, kStopStart,
         OccurrenceManagerService()},
        ServiceStep(ConnectionManagerService()),
        {"window timers", WInitTimers, [] { WUninitTimers(); }},
        {"external code", InitExtCode},
        ServiceStep(AppMessageManagerService(), kGoOn),
        ServiceStep(DeviceManagerService(), kGoOn),
        {"window manager", WMgrInit, StopWindows},
    });
}

// A version word has the bug-fix number in bits 16 to 19 and the stage in bits 12 to 15 (8 is a release).
static_assert(gJQAPIVersion <= gJQEditorVersion, "gJQAPIVersion must be <= gJQEditorVersion");
// An editor version of 0x25008000, for instance, gives 8 after the shift and mask, a release, so
// the API version needs 8 there as well. With another editor stage the first half is true and the
// API version is free.
static_assert((gJQEditorVersion >> 12 & 15) != 8 || (gJQAPIVersion >> 12 & 15) == 8, "kRel gJQEditorVersion requires kRel gJQAPIVersion");
// 0x25018000 >> 16 & 15 gives 1 and would be refused; 0x25008000 gives 0 and passes.
static_assert((gJQAPIVersion >> 16 & 15) == 0, "gJQAPIVersion requires bugfix number of 0");

static MgErr SetReadyForClients()
{
    (void)RunAutoLaunch();  // a unit that fails is reported, and the engine runs without it
    // gJQReady is 0 from the start of AppInitialize, becomes 1 here, and 2 when the whole sequence
    // has started. The automatic launch runs before this change, so code that it reaches can still
    // see 0, while the "clients" step starts with 1.
    gJQReady = 1;
    return kNoErr;
}

static void StopNotifier()
{
    ReportLeakedKQNotificationEvents();
    UninitNotifierModule();
}

static MgErr StartSettings()
{
    // An error fails the step and, with the default kStopStart, the whole start. StopSettings then
    // doesn't run, so nothing is saved over settings that couldn't be read.
    const MgErr err = ReadSettings();
    if (err)
        return err;
    gUnattended = GetSetting("unattended");
    TellOfLostRules();
    for (const int32_t number : {kPanelAccessSetting, kPanelUnitsSetting, kHostAccessSetting})
        TellOfUnusablePatterns(number, GetAccessSetting(number)->rules);
    const AccessSetting* const hosts = GetAccessSetting(kHostAccessSetting);
    std::string rules;
    // This read is for its error code alone; the text in `rules` isn't used. The rules in force
    // are in hosts->rules, which doesn't show whether the setting was present, and the messages
    // below depend on that.
    const MgErr readErr = CfgGetDefault(kCfgStdString, CfgToken(hosts->number), &rules);
    // At most one of the three messages appears. An error other than kConfigNotSetErr means that
    // the settings can't be read. Otherwise, empty rules admit nobody. Last, if the setting is
    // missing, readErr is kConfigNotSetErr, and the warning about open access appears only if the
    // rules in force equal the defaults. A setting that is present and holds a rule gives no error
    // and a count above 0, so nothing is told.
    if (readErr && readErr != kConfigNotSetErr)
        TellUser("The settings in /c/fq-rt.ini can't be read (" + (readErr == kPermissionErr ? "no permission" : "error " + std::to_string(readErr)) +
                     "). Until they can, no program starts, and only this machine may connect", kDWarn);
    else if (!(*hosts->rules)->count)
        TellUser("The setting " + CfgToken(hosts->number) + " is empty: nobody may connect to deploy programs", kDPrintf);
    else if (readErr && CPStrEqual(*hosts->rules, *hosts->defaultRules))
        TellUser("Every machine on the network may deploy programs here and run them, because the setting " + CfgToken(hosts->number) +
                     " is missing. Its value \"+127.0.0.1\" admits only this machine", kDWarn);
    LeaveToMainLoop<TellOfUnknownSettings>();
    return kNoErr;
}

static void StopSettings()
{
    // Comes before DisposeSettings, which would take away the values to be saved.
    SaveChangedSettings();
    const std::lock_guard hold(gAccessPatternsLock);  // modules may still check who may connect
    DisposeSettings();
}

static MgErr InitZCompressLevel()
{
    // Values outside 0 to 9 are pulled to the nearer end: 12 becomes 9, and -3 becomes 0.
    gZCompressLevel = std::clamp(ReadSetting("ZCompressLevel"), 0, 9);
    return kNoErr;
}

static MgErr ReadPathSettings()
{
    if (const auto checks = FindSetting("DebugPathRef"))
        PathRef::SetDebugMode(*checks ? "debug" : "nodebug");
    PathRef::SetNotAPathText("<Not A Path>");
    return kNoErr;
}

static MgErr FillInternals()
{
    gJQInternals = {0, 0, GetAppState(), 0, gJQAPIVersion, 0};
    return kNoErr;
}

// Makes the event processor now, since it also has to work when memory is short.
static MgErr MakeMainLoop()
{
    // The call matters for its effect, so its result is dropped. CodeOf turns an exception into an
    // error, so a lack of memory fails the start here instead of showing up later in the loop.
    return CodeOf([] { (void)GetOSEventProcessor(); });
}

static int32_t IsOccurRefNum(JQContext*, int32_t refnum, int32_t) { return refnum && IsOccurrence(refnum); }
static int32_t IsNConnRefNum(JQContext*, int32_t refnum, int32_t) { return NCIsValidConnection(refnum); }

static MgErr RegisterConnectionRefnums()
{
    MgErr err = kNoErr;
    // The first error is kept and the remaining kinds are skipped: if kRefUDPNetConn fails, its
    // error is returned, and kRefIrdaNetConn and kRefBlueTooth aren't registered.
    for (const int32_t kind : {kRefTCPNetConn, kRefUDPNetConn, kRefIrdaNetConn, kRefBlueTooth})
        err = err ? err : RegisterIsARefnumFunction(kind, IsNConnRefNum);
    return err;
}

static MgErr StartTags()
{
    gNewTargetTagService = NewTargetTagService;
    return kNoErr;
}

static void StopTags()
{
    // Cleared before TagUninit, so that later callers find null instead of a function whose
    // support is gone.
    gNewTargetTagService = nullptr;
    TagUninit();
}

static bool AnyMessages() { return NCHasSeen() || MessageConnection::AnyCalls(); }
static void ServeMessages()
{
    // Work at one source is enough to get here, so the other call may find nothing to do.
    NCServeSeen();
    MessageConnection::ServeCalls();
}
// `anyPending` and `importance` both ask AnyMessages, so they agree on what counts as waiting: the
// loop wakes at once for a message and lazily without one. Registration and removal use this
// object's address, so it has to be static.
static constexpr PendingWork kMessages = {.anyPending = AnyMessages,
                                          .doPending = ServeMessages,
                                          .importance = [] { return int32_t(AnyMessages() ? kWakeAtOnce : kWakeLazily); }};

// Translates aliases in addresses to machines. Threads that use it can't read the alias file first, so it is
// read at the start.
static MachineAliasNameProvider* gMachineNames;

static MgErr StartMachineNames()
{
    // The extra reference keeps the provider until StopMachineNames. Having none is no error: the
    // pointer stays null and the step succeeds.
    gMachineNames = GetDefaultMachineAliasNameProvider(GetMyComputerJQContext());
    if (gMachineNames)
        gMachineNames->AddRef();
    return kNoErr;
}

static void StopMachineNames()
{
    // The global is set to null before the reference is given up, so it never points to a provider
    // that this call has released. A second call finds null and does nothing.
    if (gMachineNames)
        std::exchange(gMachineNames, nullptr)->ReleaseRef();
}

// AppInitialize starts these steps and AppUninitialize stops them, while the core and support
// steps are up. The lines run downwards for the start and upwards for the stop, so a line's place
// has to suit both: a step can use what lies above it at either time. A line whose start just
// returns kNoErr is there for its place in the stop.
std::vector<StartStep> AppSteps()
{
    // A stop begins at the bottom: CloseHostListeners, EndInstrumentWaits and StopJQClients come
    // first, then StopUnitLauncher closes the units, and CallCleanupProcs runs while the services
    // above its line, such as the web server, are still up. A step that fails with kGoOn isn't
    // stopped later, so its start function must undo its own partial work. If InitVantrelSupport
    // fails, for example, StartWebServer still runs, but UninitVantrelSupport never does.
    return StartTable({
        ServiceStep(GetJQErrorsService()),  // stopped last, since other services need texts while they stop
        ServiceStep(GetJQResourceService()),          // can rename numbered settings, so it starts before all services that read them
        {"settings of the start-up application", InitStartupAppSettings, nullptr, kGoOn},  // before any setting is read
        {"switches of the log, memory and timers", ReadSettingsAnew, nullptr, kGoOn},
        {"notifier", InitNotifireModule, StopNotifier},
        ServiceStep(GetMemFullInfoStringsService(), kGoOn),
        {"routines of compiled code", StartGencodeCallbacks},
        {"types", InitTypeDesc, [] { (void)UninitTypeDesc(); }},
        {"printer of typed data", StartPrinter, StopPrinter},
        {"link table", [] { return InitLinker(), kNoErr; }, UninitLinker},  // classes keep their identities until the end
        ServiceStep(ObjMgrService()),
        ServiceStep(GetOleService()),
        {"refnums of occurrences", [] { return RegisterIsARefnumFunction(kRefOccurrence, IsOccurRefNum); }},
        // their library is loaded with the first FIFO
        {"refnums of FIFOs", [] { return RegisterIsARefnumFunction(kRefFIFO, IsFIFORefNum); }},
        {"refnums of values", [] { return RegisterIsARefnumFunction(kRefDataValue, IsDataValRefNum); }},
        {"refnums of connections", RegisterConnectionRefnums},
        {"reference objects", InitRefObjects, DisposeAllRefObjs},
        {"application facts", ReadAppFacts},
        {"compression level", InitZCompressLevel, nullptr, kGoOn},
        {"path settings", ReadPathSettings, EndRedirection, kGoOn},
        {"standard folders", InitStandardFolders, DisposeStandardFolders},  // some settings name a folder inside a standard folder
        {"named folders", jqNamedPathRefs::Register, nullptr, kGoOn},
        {"settings", StartSettings, StopSettings},
        {"shared variables", VariableComponentInit, VariableComponentUninit},  // stops after the last unit has ended
        {"file refnums", InitFileIO, UninitFileIO},
        {"folders of error texts", StartErrorFolders, StopErrorFolders},
        {"internals record", FillInternals},
        {"main loop", MakeMainLoop},
        ServiceStep(GetQueuesAndNotifiersService()),  // stops after the last thread that runs programs
        ServiceStep(GetGenCodeService()),
        {"execution systems", StartExecution, StopExecution},
        {"runs of units", StartUnitExecution, StopUnitExecution},
        ServiceStep(GetEventService()),
        ServiceStep(GetDialogService(), kGoOn),
        {"archives", StartArchives, StopArchives},  // units may be stored in archives
        {"files that were left over", [] { return LeaveToMainLoop<RemoveInstanceExtractionFiles>(), kNoErr; }},
        ServiceStep(GetServLocInterfaceService(), kGoOn),
        {"linker", StartLinker, StopLinker},
        ServiceStep(GetLoadTracerService(), kGoOn),
        {"user-defined classes", StartClasses, StopClasses},
        ServiceStep(GetAppServerService()),  // gives each context its application object
        {"ends of references", [] { return RegisterCodeHandler(kDestroyKQRefEvent, HandleDestroyKQRef), kNoErr; },
         [] { RegisterCodeHandler(kDestroyKQRefEvent, nullptr); }},
        {"errors that nobody handles", StartUnhandledErrors, StopUnhandledErrors},
        {"slow calls", [] { return StartSlowCalls(), kNoErr; }, StopSlowCalls},
        {"instruments", StartInstruments, StopInstruments},  // programs' clean-ups close their sessions, and run when the contexts end
        {"names for I/O controls", StartTags, StopTags},
        {"messages of connections", [] { return RegisterPendingWork(&kMessages), kNoErr; }, [] { UnregisterPendingWork(&kMessages); }},
        {"development hosts", StartHostProtocol, StopHostProtocol},  // each context listens for a host
        {"debuggers", StartWatching, StopWatching},  // clumps held by debuggers resume when the contexts stop
        {"front panels", StartPanels, StopPanels},
        ServiceStep(GetContextService()),
        // A program can run without the services from here on.
        {"names of machines", StartMachineNames, StopMachineNames},
        {"server of remote calls", StartRemoteCalls, StopRemoteCalls},
        {"user sessions", InitUserSessions, UninitUserSessions, kGoOn},
        ServiceStep(GetFeedlinkService(), kGoOn),
        {"streaming data files", InitVantrelSupport, UninitVantrelSupport, kGoOn},
        {"web server", StartWebServer, StopWebServer, kGoOn},
        // clean-ups for all services above this line
        {"what units leave behind", [] { return kNoErr; }, [] { CallCleanupProcs(nullptr); }},
        {"start-up libraries", [] { return LoadStartupLibraries(), kNoErr; }},
        {"launcher of units", StartUnitLauncher, StopUnitLauncher},  // closes the units while all services that they use still run
        {"automatic launch", SetReadyForClients},
        {"clients", StartJQClients, StopJQClients},  // outside clients are told that the engine no longer answers
        {"programs that wait for instruments", [] { return kNoErr; }, EndInstrumentWaits},  // ended first, or these programs couldn't end
        {"ports for development hosts", [] { return kNoErr; }, CloseHostListeners},
    });
}
