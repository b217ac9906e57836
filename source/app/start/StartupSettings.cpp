#include "app/start/StartupSettings.h"
#include "app/folders/StandardFolders.h"
#include "app/start/StartUp.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/IniFile.h"
#include "config/Settings.h"
#include "context/ContextImports.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/DebugTools.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "platform/Modules.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

// Returns the path that the setting holds. If it is empty and the engine's folder has the default file, that
// file is stored in the setting, so that a host finds it.
static PathRef PathSetting(int32_t number, OrNull<const char*> defaultFile)
{
    PathRef path(PathRef::kAbsolute);
    const std::string name = CfgToken(number);
    if (CfgGetDefault(kCfgPath, name, &path) != kConfigNotSetErr)
        return path;
    path = EngineFolder();
    if (defaultFile)
        path.Append(defaultFile);
    if (const MgErr err = CfgWrite(kCfgPath, name, &path)) {
        DBG_REPORT(kDPrintf, "The default of " << name.c_str() << " was not written to the settings, error " << err);
        OrThrow(GetConfigManager()->Write(kCfgPath, name, &path, true));
    }
    return path;
}

// Settings that say who may connect, and to what, with the value that holds if the setting is lost.
struct Rules {
    int32_t setting;
    ConstPStr closed;
};
constexpr Rules kRules[] = {
    {kClientAccessSetting, kOnlyThisMachine}, {kClientUnitsSetting, kNoUnits},        {kPanelAccessSetting, kOnlyThisMachine},
    {kPanelUnitsSetting, kNoUnits},           {kHostAccessSetting, kOnlyThisMachine}, {kDebuggerAccessSetting, kOnlyThisMachine}};

static bool IsRule(std::string_view key)
{
    return std::ranges::any_of(kRules, [&](const Rules& rules) { return StdStringEqualNoCase(std::string(key), CfgToken(rules.setting)); });
}

static bool IsLostRule(const std::string& key)
{
    return GetConfigManager()->MayLack(key) && std::ranges::any_of(kRules, [&](const Rules& rules) { return CfgToken(rules.setting) == key; });
}

// Returns whether the rule is in the settings. An empty rule counts too: it lets no one connect.
static bool IsRuleSet(const std::string& key)
{
    AutoDSHandle<CPStrHandle> rules(reinterpret_cast<CPStrHandle>(OrThrow(DSNewHClr(sizeof(int32_t)))));
    OrThrow(CPStrInsert(rules, kNoUnits, 0));
    CfgGetAccessRules(GetConfigManager(), key, rules, kOnlyThisMachine);
    return (*rules.Get())->count != 1 || !PStrEqual(CPStrIndex(rules, 0), kNoUnits);
}

// Adds a setting of the application. The engine's own settings take precedence, also rules about who may
// connect that are missing from its file.
static void AddSetting(const std::string& key, const std::string& value)
{
    std::string present;
    if (CfgGetDefault(kCfgStdString, key, &present) != kConfigNotSetErr || IsLostRule(key) || (IsRule(key) && IsRuleSet(key)))
        return;
    if (const MgErr err = GetConfigManager()->Write(kCfgStdString, key, &value, true))
        DBG_REPORT(kDPrintf, "The application's setting " << key.c_str() << " cannot be used, error " << err);
}

template <class IsLost> static std::vector<Rules> LostRules(const PathRef& file, IsLost isLost)
{
    std::vector<Rules> lost;
    std::string names;
    for (const Rules& rules : kRules)
        if (const std::string name = CfgToken(rules.setting); isLost(name)) {
            lost.push_back(rules);
            names += ' ' + name;
        }
    if (!names.empty())
        TellUser("The settings in " + file.ToString(PathRef::kStringDisplay) + " are damaged, and some may be lost. Until you write these again, they "
                 "admit no other machine:" + names, kDWarn);
    return lost;
}

void TellOfLostRules()
{
    PathRef file(PathRef::kAbsolute);
    Path out = &file;
    OrThrow(CfgGetPrefFilePath(&out));
    (void)LostRules(file, [](const std::string& name) { return GetConfigManager()->MayLack(name); });
}

// Adds the settings from the file beside the application. Their section has the name of that file.
static void AddSettingsBeside(const PathRef& application)
{
    if (application.Depth() == 0)
        return;
    const std::string& file = application.Name();
    const std::string name = file.substr(0, file.rfind('.'));
    PathRef path = application.Parent();
    path.Append(name + ".ini");
    if (!path.IsFile())
        return;
    const IniFileHolder ini(OrThrow(IniNew(false)));
    IniSetReadFlags(ini.get(), kIniReadDoubleQuotes | kIniReadEmptyValues);
    const bool isRead = !IniLoadFile(ini.get(), path.ToString(PathRef::kStringUnix).c_str());
    for (const Rules& rules : LostRules(path, [&](const std::string& key) { return !isRead || IniMayLack(ini.get(), name, key); }))
        AddSetting(CfgToken(rules.setting), StdStringFromPStr(rules.closed));
    std::string_view key, value;
    for (int32_t i = 1; IniGetKeyAt(ini.get(), name, i, &key) && IniGetValueAt(ini.get(), name, i, &value); i++)
        if (!value.empty() || IsRule(key))  // an empty value is skipped, except in a rule, where it lets no one connect
            AddSetting(std::string(key), std::string(value));
}

MgErr InitStartupAppSettings()
{
    return CodeOf([] {
        const PathRef application = PathSetting(kApplicationPathSetting, "startup.rtexe"), folder = PathSetting(kApplicationFolderSetting, nullptr);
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

void SaveChangedSettings()
{
    if (gJQReady > 0)
        for (const SettingId id : {SettingId(348), SettingId(328)})
            (void)SaveSetting(id);
}
