// The application's settings, as read at the start. SettingsTable.h lists them; code names a setting by its name or its
// number:
//     if (GetSetting("sourceOnlyEnabled"))
// An unknown name doesn't compile. Any thread may read numbers; only the main loop reads texts and paths, and changes
// settings.
#pragma once
#include "config/SettingsTable.h"
#include "core/MgErr.h"
#include "files/paths/PathRef.h"
#include "text/strings/CPStr.h"
#include <optional>
#include <string>

class ConfigManager;

class SettingId {
    template <class Matches> static consteval size_t Find(Matches matchesEntry)
    {
        for (size_t i = 0; i < std::size(kSettings); i++)
            if (!kSettings[i].type && matchesEntry(kSettings[i]))
                return i;
        throw "there is no such setting";
    }

public:
    consteval SettingId(const char* name) : m_index(Find([&](const SettingEntry& entry) { return entry.name == name; })) {}
    consteval SettingId(SettingNumber number) : m_index(Find([&](const SettingEntry& entry) { return entry.number == number; })) {}
    static std::optional<SettingId> ByNumber(SettingNumber number);
    size_t Index() const { return m_index; }

private:
    SettingId() = default;

    size_t m_index;
};

int32_t GetSetting(SettingId id);  // returns the default until the settings have been read
// Reads the setting from the file as it is now, not as it was at the start. `of` selects another application's settings.
std::optional<int32_t> FindSetting(SettingId id, OrNull<ConfigManager*> of = nullptr);  // nothing if the file has no such setting
int32_t ReadSetting(SettingId id, OrNull<ConfigManager*> of = nullptr);         // the default if the file has no such setting
int32_t GetDefaultSetting(SettingId id);
void SetSetting(SettingId id, int32_t value);  // for this run only
// Saves the present value in the preference file for the next run. A value equal to the default is removed from the file.
[[nodiscard]] MgErr SaveSetting(SettingId id);

// A list of access rules, each "+" or "-" and a host, or "*" for all hosts. `rules` is null if the list isn't set or no
// settings have been read.
struct AccessSetting {
    int32_t number;
    const char* defaultRule;
    ConstPStr closed;  // used in place of rules that can't be read
    CPStrHandle rules = nullptr, defaultRules = nullptr;
};
AccessSetting* GetAccessSetting(SettingNumber number);  // null unless it is kPanelAccessSetting, kPanelUnitsSetting or kHostAccessSetting

PathRef* GetApplicationPathSetting(SettingNumber number);  // null unless it is kApplicationPathSetting or kApplicationFolderSetting

// Source-control systems keep copies of units in folders of their own. The search for units skips these folders.
bool IsSkippedSourceControlFolder(const std::string& name);

// Call after the engine's texts have been loaded: they may name settings.
[[nodiscard]] MgErr ReadSettings();
void DisposeSettings();              // restores the defaults
