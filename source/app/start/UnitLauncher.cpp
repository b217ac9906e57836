#include "app/start/UnitLauncher.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "app/events/MainLoop.h"
#include "app/start/QuitPath.h"
#include "app/start/RunningUnits.h"
#include "app/start/StartupFolder.h"
#include "app/start/StartupSettings.h"
#include "app/texts/ResourceFile.h"
#include "components/PostWork.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "context/ContextImports.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugTools.h"
#include "exec/calls/ResetList.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/running/KQDoneProc.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "host/RTEmbEditor.h"
#include "host/commands/StopInTime.h"
#include "host/notices/TargetErrorLog.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/KQLoad.h"
#include "loading/OpenInstrument.h"
#include "units/Gexon.h"
#include "units/testset/TestSetCleanup.h"

static bool AvoidLaunchingStartupApp() { return Component<IKQStuff>::Get().AvoidLaunchingStartupApp(); }

// -- Messages to the person who started the engine

static std::string StartupText(int32_t entry, const char* otherwise)
{
    constexpr int32_t kStartupTexts = 7001;
    std::string text;
    (void)RGetIndStringToStdString(GetAppState()->m_resourceFile, &text, kStartupTexts, entry);
    return text.empty() ? otherwise : text;
}

void ReportStartupApplication()
{
    PathRef application;
    if (AvoidLaunchingStartupApp() || CfgGetDefault(kCfgPath, CfgToken(kApplicationPathSetting), &application))
        return;
    std::string line = StartupText(2, "Startup Application: %p");
    if (const size_t at = line.find("%p"); at != std::string::npos)
        line.replace(at, 2, application.ToString(PathRef::kStringDisplay));
    Announce("\n" + line);
    constexpr uint32_t kBuiltForDebugging = 0x10;
    AppFilesTrailer files = {};
    const std::string remark = StartupText(3, "");
    if (!remark.empty() && !GetRunTimeAppFilesInfo(&files) && files.flags & kBuiltForDebugging)
        Announce("\n" + remark);
}

// -- Opening units

// Reports that the program has ended. The engine keeps running, and its user would otherwise wait for more
// output.
static void TellOfEnd(void* unit)
{
    const bool ends = MainLoop_Default::Inst()->WasStopped() || gShutDownSilently;  // the program may have requested the stop itself
    const char* const further = ends ? "" : " The engine keeps running until you stop it.";
    const std::string error = ErrorOfRun(static_cast<Gexon*>(unit));
    TellUser(static_cast<Gexon*>(unit)->m_identity.FileName() + (error.empty() ? " has ended." : " has ended: it was stopped by " + error + ".") + further,
             kDPrintf);
    EndOfRunIsTold();
}

// Reports that no unit of the archive runs, to explain why the engine does nothing.
static void TellWhenNoneRuns(const JQContext* context, const PathRef& archive)
{
    for (const Gexon* unit = context->FirstKQ(); unit; unit = unit->m_testSet.next)
        if (const ConstPath path = unit->m_identity.GetPath(); unit->m_persistFlags1 & kKQRunsWhenOpened && path && path->IsWithin(archive, kExactCase))
            return;
    TellUser(archive.ToString(PathRef::kStringDisplay) + ": no program runs, because none of its units is marked to run when opened", kDWarn);
}

// Opens a program: the file of one unit, or an archive whose units say which of them run.
static MgErr OpenProgram(JQContext* context, const PathRef& file, LoadStateFlags flags)
{
    QuadChar type = 0, creator = 0;
    const bool isArchive = !RGetFileTypeAndCreator(&file, &type, &creator) && type == kArchiveFileType;
    if (isArchive) {
        flags.Clear(LoadStateFlags::kForceRun);
        const MgErr err = OpenTopLevelKQs(context, &file, flags);
        if (!err)
            TellWhenNoneRuns(context, file);
        return err;
    }
    Gexon* unit = nullptr;
    const MgErr err = OpenInstrument(context, &file, &unit, flags);
    if (unit && flags.Has(LoadStateFlags::kIsATopLevelLoad) && unit->m_execution.GetKQExecState() != kKQBad)  // a broken unit never runs
        RTSetCleanupProcForKey(unit, TellOfEnd, unit, kCleanupOnIdle);
    return err;
}

void TellOfProblems(const PathRef& file, const LoadState& load, MgErr err)
{
    if (err || !load.problems.empty())
        TellUser(file.ToString(PathRef::kStringDisplay) + (err ? " was not opened, error " + std::to_string(err) : " has problems"), kDWarn);
    for (const std::string& problem : load.problems)
        TellUser("  " + problem, kDWarn);
    if (err && !GetAppState()->m_resourceFile)
        TellUser("  " + ResourceFilePath().ToString(PathRef::kStringDisplay) + " is missing. Without it, the engine can't recognise the types of files", kDWarn);
}

// Opens the unit, and reports errors in it or in units that it needs.
static MgErr OpenAndReport(JQContext* context, const PathRef& path, LoadStateFlags flags)
{
    return CodeOf([&]() -> MgErr {
        PathRef file = path;
        (void)Component<IPaths>::Get().PseudoPathToPath(&file, nullptr);
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&file, context);
        LoadState load(identity, flags);
        const MgErr err = OpenProgram(context, file, flags);
        TellOfProblems(file, load, err);
        return err;
    });
}

static bool OpenStartupKQs(LoadStateFlags flags)
{
    std::vector<PathRef> units;
    if (CfgGetPaths("RTTarget.StartupKQs", &units))
        return false;
    const int32_t inOwnContext = ReadSetting("RTTarget.StartupKQs.AutoLaunchAppInstance");
    bool opened = false;
    for (const PathRef& unit : units)
        if (!FIsAbsPath(&unit))
            TellUser("Startup KQ " + unit.ToString(PathRef::kStringDisplay) + " has a bad path type: it has to begin with /", kDWarn);
        else if (!OpenAndReport(inOwnContext ? gAutoLaunchKQsJQContext : gMyComputerJQContext, unit, flags))
            opened = true;
    return opened;
}

// Returns whether the application waits for a debugger on another machine, which then runs it.
static bool WaitsForDebugger()
{
    JQContext* const context = GetMyComputerJQContext();  // null if the engine is already stopping
    return context && context->Config().debugServerEnabled && context->Config().debugServerWaitOnLaunch;
}

// -- Units that wait for a debugger. If debugging turns out to be impossible, for instance because the name
// by which debuggers find the engine can't be registered, they run without one.

static std::vector<Gexon*>& Waiting()
{
    static std::vector<Gexon*> units;
    return units;
}
static void WaitsNoLonger(void* unit) { std::erase(Waiting(), unit); }  // it has run or is being closed
static bool StillWaits() { return !Waiting().empty() && WaitsForDebugger(); }

static void RunWithoutDebugger()
{
    for (Gexon* const unit : std::vector<Gexon*>(Waiting()))
        (void)ContextRunKQ(unit, 0, true, 0);  // fails if the unit has just been started otherwise
}

// Returns whether the unit runs when the application opens: it is the application itself, or a unit of its
// archive that is marked to run.
static bool RunsFirst(const Gexon* unit, const PathRef& application)
{
    const ConstPath path = unit->m_identity.GetPath();
    return path && (path->IsEqual(application, kExactCase) || (unit->m_persistFlags1 & kKQRunsWhenOpened && path->IsWithin(application, kExactCase)));
}

static void WaitForDebugger(const PathRef& application)
{
    for (Gexon* unit = GetMyComputerJQContext()->FirstKQ(); unit; unit = unit->m_testSet.next)
        if (RunsFirst(unit, application) && RTSetCleanupProcForKey(unit, WaitsNoLonger, unit, kCleanupOnIdle))
            Waiting().push_back(unit);
    TellUser(application.ToString(PathRef::kStringDisplay) + " waits for a debugger, which has to start it", kDPrintf);
    (void)PostWork<RunWithoutDebugger, StillWaits>({.disturbs = Disturbs::kEvents});
}

// Opens the application's main unit, whose file calls the other units.
static MgErr OpenApplication(LoadStateFlags flags)
{
    PathRef application;
    if (const MgErr err = CfgGetDefault(kCfgPath, CfgToken(kApplicationPathSetting), &application))
        return err == kConfigNotSetErr ? kNoErr : err;
    CFInfoRec info;
    const bool isHidden = FGetInfo64(&application, &info) == kPermissionErr;  // the attempt to open it reports that
    if (FExists(&application) != kFileThere && !isHidden) {
        (void)EJQLogLevel0(kStartupAppMissingErr, "Startup application not found");
        TellUser(StartupText(4, "Startup application not found"), kDWarn);
        return kNotFoundErr;
    }
    const MgErr err = OpenAndReport(gMyComputerJQContext, application, flags);
    if (!err && flags.Has(LoadStateFlags::kForceIdle))
        WaitForDebugger(application);
    if (err) {
        (void)EJQLogLevel0(kStartupAppInvalidErr, "Not a valid startup application");
        TellUser(StartupText(5, "Not a valid startup application"), kDWarn);
    }
    (void)LogStartupAppDependencies(gMyComputerJQContext, &application);
    return err;
}

// -- The launcher

namespace {

class UnitLauncher final : public KQLauncher {
public:
    MgErr LoadAndRun(const PathRef& unit) override
    {
        return OpenAndReport(gAutoLaunchKQsJQContext, unit, LoadStateFlags::kNoDialog | LoadStateFlags::kForceRun);
    }
    MgErr LoadFolder(const PathRef& folder) override { return CompileFolder(folder, gAutoLaunchKQsJQContext); }
    MgErr RunLoadedUnits() override;
    MgErr LaunchStartupApp(bool purgeWhenDone) override
    {
        LoadStateFlags flags = LoadStateFlags::kOpenFP | LoadStateFlags::kForceRun | LoadStateFlags::kIsATopLevelLoad;
        flags.Set(purgeWhenDone ? LoadStateFlags::kIdleClose : LoadStateFlags::kNoCleanupProc);
        if (AvoidLaunchingStartupApp()) {
            (void)OpenStartupKQs(flags);
            return kNoErr;
        }
        if (WaitsForDebugger())
            flags.Set(LoadStateFlags::kForceIdle);
        if (std::vector<PathRef> others; !CfgGetPaths("RTTarget.StartupKQs", &others) && !others.empty())
            TellUser("The programs of RTTarget.StartupKQs don't start, because RTTarget.LaunchAppAtBoot is True", kDWarn);
        return OpenApplication(flags);
    }
};

bool IsTopLevel(const Gexon* unit) { return !unit->m_callers.Count(); }

MgErr UnitLauncher::RunLoadedUnits()
{
    std::vector<Gexon*> toRun;
    for (Gexon* unit = gAutoLaunchKQsJQContext->FirstKQ(); unit; unit = unit->m_testSet.next) {
        if (!IsTopLevel(unit))
            continue;
        const KQExecState state = unit->m_execution.GetKQExecState();
        if (!state) {
            DBG_REPORT(kDPrintf, "Error in Loading " << unit->m_identity.GetDelimitedName().c_str());
            if (PathRef folder; FindStartupFolder(&folder))
                TellUser("No program of the start-up folder " + folder.ToString(PathRef::kStringDisplay) + " runs, because of " +
                             unit->m_identity.FileName() + ": " + WhyBad(unit), kDWarn);
            PostPurgeTSEvt();
            return kFailureErr;
        }
        if (state == kKQIdle && unit->m_persistFlags1 & kKQRunsWhenOpened)
            toRun.push_back(unit);
    }
    for (Gexon* unit : toRun)
        if (const MgErr err = ContextRunKQ(unit, 0, false, 0))
            TellUser(unit->m_identity.FileName() + " did not start, error " + std::to_string(err), kDWarn);
    return kNoErr;
}

}  // namespace

MgErr StartUnitLauncher()
{
    static UnitLauncher launcher;
    gJQMainImports.launcher = &launcher;
    RegisterKQFileTypes();
    return kNoErr;
}

// Tells all programs to end before the engine waits for the first. Otherwise one that never checks whether it was stopped would keep the
// others working, and their machines on.
static void StopAllPrograms()
{
    for (ContextListIter contexts; JQContext* const context = contexts.GetContext(); contexts.NextContext()) {
        std::vector<const Gexon*> units;
        for (TestSetIterator unit(context); unit; ++unit)
            if ((*unit)->Kind() != kPxCallerKQ)  // calls by clients were stopped with their connections
                units.push_back(*unit);
        for (DataSpace* const each : RunsOf(units))
            (void)ContextResetKQ(each, 0);
    }
}

// Lets stopped units end, and then releases the units that were returned meanwhile.
static void LetStoppedUnitsEnd()
{
    constexpr uint32_t kSoon = 1000;
    if (!IsResetInProgress())
        return;
    if (!WaitForAllResets(kSoon)) {
        TellWhichUnitsRun();
        (void)WaitForAllResets(UINT32_MAX);
    }
    const UnitWait loopGoesOn;
    RunIdleStep(false);
}

void StopUnitLauncher()
{
    UnregisterKQFileTypes();
    Component<IAppServerExec>::Get().AppServerShutDown(nullptr);
    (void)CodeOf(StopAllPrograms);  // without memory they are stopped one after the other
    LetStoppedUnitsEnd();
    (void)CleanUpTestSet(0, 0, nullptr, false);  // units that refuse remain until their context ends
    gJQMainImports.launcher = nullptr;
}
