#include "app/start/StartupSettings.h"
#include "app/folders/StandardFolders.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/IniFile.h"
#include "config/Settings.h"
#include "context/ContextImports.h"
#include "context/TypedSettings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "platform/Modules.h"

// The setting's path. Where there is none, that file of the engine's folder becomes it, so that a host finds it.
static PathRef PathSetting(int32_t number, const char* defaultFile)
{
    PathRef path(PathRef::kAbsolute);
    const std::string name = CfgToken(number);
    if (CfgGetDefault(kCfgPath, name, &path) != kConfigNotSetErr)
        return path;
    OrThrow(FLibDir(&path, nullptr));
    if (defaultFile)
        path.Append(defaultFile);
    if (const MgErr err = CfgWrite(kCfgPath, name, &path))
        DBG_REPORT(kDPrintf, "The default of " << name.c_str() << " was not written to the settings, error " << err);
    *GetApplicationPathSetting(number) = path;
    return path;
}

static void AddSetting(const std::string& key, const std::string& value)
{
    std::string present;
    if (gMyComputerJQContext->CfgGetDefault(kCfgStdString, key.c_str(), &present) == kConfigNotSetErr)
        if (const MgErr err = WriteSetting(*gMyComputerJQContext, key, value, true))
            DBG_REPORT(kDPrintf, "The application's setting " << key.c_str() << " cannot be used, error " << err);
}

// Its section has the name of the file.
static void AddSettingsBeside(const PathRef& application)
{
    if (application.Depth() == 0)
        return;
    const std::string& file = application.Name();
    const std::string name = file.substr(0, file.rfind('.'));
    PathRef path = application.Parent();
    path.Append(name + ".ini");
    const IniFileHolder ini(IniNew(false));
    if (!ini || !path.IsFile() || IniLoadFile(ini.get(), path.ToString(PathRef::kStringUnix).c_str()))
        return;
    std::string_view key, value;
    for (int32_t i = 1; IniGetKeyAt(ini.get(), name, i, &key) && IniGetValueAt(ini.get(), name, i, &value); i++)
        AddSetting(std::string(key), std::string(value));
}

MgErr InitStartupAppSettings()
{
    return CodeOf([] {
        constexpr int32_t kApplication = 235, kApplicationFolder = 237;
        const PathRef application = PathSetting(kApplication, "startup.rtexe"), folder = PathSetting(kApplicationFolder, nullptr);
        if (const MgErr err = FNewDirAndParents(&folder))
            DBG_REPORT(kDWarn, "There is no folder " << folder << " for applications, error " << err);
        if (!Component<IKQStuff>::Get().AvoidLaunchingStartupApp())
            AddSettingsBeside(application);
    });
}

void PrependAppFoldersToPath()
{
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    if (const MgErr err = FAppPath(&out)) {
        DBG_REPORT(kDWarn, "Libraries beside the application won't be found, error " << err);
        return;
    }
    const std::string text = folder.ToString(PathRef::kStringUnix);
    AddLibraryFolder((text + "/data").c_str());
    AddLibraryFolder(text.c_str());
}
