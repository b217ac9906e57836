// The application's settings, as they were read at the start: what SettingsTable.h lists, by name or by number, as in
//     if (GetSetting("sourceOnlyEnabled"))
// A name that isn't there doesn't compile. Any thread may read numbers; texts, paths and all changes are the main loop's.
#pragma once
#include "config/SettingsTable.h"
#include "core/MgErr.h"
#include "files/paths/PathRef.h"
#include "text/strings/CPStr.h"
#include <optional>
#include <string>

class ConfigManager;

class SettingId {
public:
    consteval SettingId(const char* name) : m_index(Find([&](const SettingEntry& entry) { return entry.name == name; })) {}
    consteval SettingId(SettingNumber number) : m_index(Find([&](const SettingEntry& entry) { return entry.number == number; })) {}
    static std::optional<SettingId> ByNumber(SettingNumber number);
    size_t Index() const { return m_index; }

private:
    SettingId() = default;
    template <class Matches> static consteval size_t Find(Matches matchesEntry)
    {
        for (size_t i = 0; i < std::size(kSettings); i++)
            if (!kSettings[i].type && matchesEntry(kSettings[i]))
                return i;
        throw "there is no such setting";
    }

    size_t m_index;
};

int32_t GetSetting(SettingId id);  // the default before the settings are read
// As the file has it now, and not as it was read at the start; of another application, if its settings are given.
std::optional<int32_t> FindSetting(SettingId id, OrNull<ConfigManager*> of = nullptr);  // nothing: it says nothing
int32_t ReadSetting(SettingId id, OrNull<ConfigManager*> of = nullptr);         // the default then
int32_t GetDefaultSetting(SettingId id);
void SetSetting(SettingId id, int32_t value);  // for this run
// Lets the next run find the value, too; a default leaves no trace in the preference file.
[[nodiscard]] MgErr SaveSetting(SettingId id);

// Who may connect: a rule each, "+" or "-" and a host, or "*" for all of them. By the number of the setting: 209 web
// clients, 210 which units they see, 233 development hosts and remote panels. Null: no such list, or no settings.
struct AccessSetting {
    int32_t number;
    const char* defaultRule;
    ConstPStr closed;  // in place of rules that can't be read
    CPStrHandle rules = nullptr, defaultRules = nullptr;
};
AccessSetting* GetAccessSetting(SettingNumber number);  // 209, 210 or 233, else null

PathRef* GetApplicationPathSetting(SettingNumber number);  // 235 or 237, else null

// Folders of source-control systems hold copies of units, which are not to be found.
bool IsSkippedSourceControlFolder(const std::string& name);

// Once the texts are there, since settings may be named in them, and some defaults depend on their language.
[[nodiscard]] MgErr ReadSettings(bool languageIsEnglish);
void DisposeSettings();              // back to the defaults
