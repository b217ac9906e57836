#include "app/start/StartupSettings.h"
#include "app/folders/StandardFolders.h"
#include "config/ConfigManager.h"
#include "config/IniFile.h"
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "platform/Host.h"

static PathRef ApplicationPath()
{
    PathRef application(PathRef::kAbsolute);
    if (CfgGetDefault(kCfgPath, kApplicationPathToken, &application) != kConfigNotSetErr)
        return application;
    OrThrow(FLibDir(&application, nullptr));
    application.Append("startup.rtexe");
    if (const MgErr err = CfgWrite(kCfgPath, kApplicationPathToken, &application))
        DBG_REPORT(kDPrintf, "The default start-up application was not written to the settings, error " << err);
    return application;
}

static void AddSetting(const std::string& key, const std::string& value)
{
    std::string present;
    if (gMyComputerJQContext->CfgGetDefault(kCfgStdString, key.c_str(), &present) == kConfigNotSetErr)
        if (const MgErr err = gMyComputerJQContext->CfgWrite(kCfgStdString, key.c_str(), &value, true))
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
        const PathRef application = ApplicationPath();
        if (!NoAppEnabled() && !Component<IKQStuff>::Get().AvoidLaunchingStartupApp())
            AddSettingsBeside(application);
    });
}
