#include "server/methods/GuardedSettings.h"
#include "config/CfgTokens.h"
#include "config/IniFile.h"
#include "core/JQExcept.h"

// Settings that only hosts may change. Enter new settings of this kind here.
static constexpr int32_t kNumbers[] = {
    178, 179, 180, 181, 182, 183, 184, 185, 186, 474,  // the server for remote calls
    208, 209, 210, 233, 444,                           // the server for panels, development hosts, debuggers
    235, 236, 237, 3, 395,                             // what starts with the engine, and where units are found
    1, 194, 195, 196, 357,                             // folders and files that the engine writes
};
static constexpr const char* kNames[] = {
    "DebugServerEnabled", "DebugServerWaitOnLaunch", "FPClientAllowed", "RT_FPProtocol.Family", "RT_FPProtocol.Port", "AliasFilePath",
    "AutoLaunchApps", "AutoLaunchKQs", "JQRTStartUpFolder", "RTTarget.KQPath", "RTTarget.StartupKQs", "RTTarget.StartupKQs.AutoLaunchAppInstance",
    "libdir", "QUORMEXRTDir", "enableFileRedirection", "WebServer.ConfigFilePath",
    "DWarnLogPath", "statusLogPath", "writeToStatusLogFile", "CheckSignaturesOnDownload",
};

// Compares names as the settings file does: without regard to case or to blanks around the name.
bool IsGuardedSetting(const std::string& name)
{
    constexpr const char* kGuarded = "guarded";
    const IniFileHolder settings(OrThrow(IniNew(false)));
    const auto add = [&](const std::string& setting) {
        if (IniWriteString(settings.get(), kGuarded, setting, "1"))
            throw JQExcept(kMemErr, nullptr, __FILE__, __LINE__);
    };
    for (const int32_t number : kNumbers)
        add(CfgToken(number));
    for (const char* const each : kNames)
        add(each);
    return IniKeyExists(settings.get(), kGuarded, name);
}
