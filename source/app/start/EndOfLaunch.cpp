/*
 * Finishes the launch through two functions that share the launcher in gJQMainImports. EndOfLaunch
 * starts the startup application if the engine is at top level, then allows incoming connections
 * and announces the version and folders. RunAutoLaunch loads the configured units, then the
 * startup folder, and last runs the loaded units. A unit or folder that can't be loaded leads to a
 * message and doesn't stop the steps after it.
 */
#include "app/start/EndOfLaunch.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "app/interfaces/JQMainImports.h"
#include "app/start/SettingsCheck.h"
#include "app/start/StartupFolder.h"
#include "app/start/StartupSettings.h"
#include "app/start/UnitLauncher.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "context/ContextSupport.h"
#include "core/memory/AutoDeletor.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "diagnostics/AlwaysLogged.h"
#include "diagnostics/DebugTools.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "platform/FileSystem.h"
#include "platform/Host.h"
#include "remotecall/TSServer.h"
#include <string>

// 0 while the first call of EndOfLaunch works, and 1 when it has finished.
int32_t gDoneWithEndOfLaunch;

static constexpr int32_t kStartUpTexts = 7001;

// Builds the line without using the resource file's text as a format: only its "%s" is replaced, by the
// version.
static std::string WelcomeLine()
{
    std::string text;
    // A non-zero result is an error. The built-in text also replaces an empty one, and its "%s" is
    // filled in below in the same way.
    if (RGetIndStringToStdString(GetAppState()->m_resourceFile, &text, kStartUpTexts, 1) || text.empty())
        text = "Welcome to Quormex Real-Time %s (no resource file)";
    // Only the first "%s" is replaced. In "Engine %s" it is at index 7, and its two characters
    // give way to the version. A text without it stays as it is.
    if (size_t at = text.find("%s"); at != std::string::npos)
        text.replace(at, 2, gMGApp->GetJQEditorVersionStr());
    // The limit applies after the version is inserted, so a long text loses its end.
    return text.substr(0, 255);
}

static void Welcome()
{
    Announce("\n" + WelcomeLine());
    const AlwaysLogged event;  // people send the log when something is wrong, and it has to say with which version
    // An empty log file name is shown as "none".
    Announce("Engine: " + InstallationFolder() + "\nFiles: " + RootFolder() + "\nLog: " + (*CurrentLogFile() ? CurrentLogFile() : "none"));
    QuormexRTDoneBooting();
}

static void LaunchStartupApp()
{
    // Any value other than 0 means that the application is purged when it's done.
    const int32_t purgeWhenDone = ReadSetting("RTTarget.PurgeStartupAppWhenDone");
    // The folders are added to the path before the launcher runs, so they're already in place when
    // the application is loaded.
    PrependAppFoldersToPath();
    if (gJQMainImports.launcher)
        // the launcher has reported the error, and the engine keeps running
        (void)gJQMainImports.launcher->LaunchStartupApp(purgeWhenDone != 0);
    if (JQContext* const context = GetMyComputerJQContext())  // null if the engine is already stopping
        CollectTopLevelKQsInDark(context);
}

void EndOfLaunch()
{
    static bool alreadyCalled = false;
    if (!alreadyCalled) {
        // Set before the work begins, so a nested call during the launch can't start the
        // application a second time.
        alreadyCalled = true;
        gDoneWithEndOfLaunch = 0;
        // An engine that isn't at top level starts no application, but it still accepts
        // connections and prints the welcome lines.
        if (AppInst()->isTopLevel) {
            ReportStartupApplication();
            (void)CodeOf([] { TellWhyNoProgramStarts(); });
            LaunchStartupApp();
        }
        // Connections are allowed only after the attempt to launch the application, so clients
        // aren't admitted before it.
        TSAllowIncomingConnections();
        Welcome();
    }
    gDoneWithEndOfLaunch = 1;
}

static void LoadAutoLaunchUnits(KQLauncher& launcher)
{
    std::vector<PathRef> units;
    // On an error no unit of this setting is loaded, and RunAutoLaunch goes on with the startup
    // folder.
    if (CfgGetPaths("AutoLaunchKQs", &units))
        return;
    // The list is handled from its end: with the paths A, B and C, C is loaded first and A last.
    for (auto unit = units.rbegin(); unit != units.rend(); ++unit) {
        // A relative path is reported and skipped, and the loop goes on with the next unit.
        if (!FIsAbsPath(&*unit))
            TellUser("AutoLaunch KQ " + unit->ToString(PathRef::kStringDisplay) + " has a bad path type: it has to begin with /", kDWarn);
        else if (MgErr err = launcher.LoadAndRun(*unit))
            DBG_REPORT(kDPrintf, "AutoLaunch KQ " << *unit << " was not loaded, error " << err);
    }
}

static void LoadStartupFolder(KQLauncher& launcher)
{
    PathRef folder;
    if (!FindStartupFolder(&folder))
        return;
    const std::string name = "The start-up folder " + folder.ToString(PathRef::kStringDisplay);
    CFInfoRec info;
    // The checks run from the path's form to its existence and then to loading, so at most one
    // message appears, for the first thing that fails. info is needed only for the call; its
    // contents aren't used.
    if (!FIsAbsPath(&folder))
        TellUser(name + " has a bad path type: it has to begin with /", kDWarn);
    else if (const MgErr missing = FGetInfo64(&folder, &info))
        TellUser(name + (missing == kPermissionErr ? " can't be read: the user who runs the engine has no permission" : " isn't there"), kDWarn);
    else if (const MgErr err = launcher.LoadFolder(folder))
        TellUser(name + " was not loaded completely, error " + std::to_string(err), kDWarn);
}

// Without a launcher there is nothing to do, and that counts as success. Load errors are only
// reported, so the returned error comes from RunLoadedUnits alone.
MgErr RunAutoLaunch()
{
    KQLauncher* launcher = gJQMainImports.launcher;
    if (!launcher)
        return kNoErr;
    LoadAutoLaunchUnits(*launcher);
    LoadStartupFolder(*launcher);
    // Comes after both loading steps, so it also covers the units from the startup folder.
    return launcher->RunLoadedUnits();
}
