// The settings that the development host shows its user, and lets him change: those of the remote-call and web servers, who may
// connect, and the start-up application. Both sides know them by number. Main thread.
#pragma once
#include "components/Forward.h"
#include "config/CfgTokens.h"
#include "files/paths/PathRef.h"
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

using PreferenceValue = std::variant<int32_t, std::vector<std::string>, PathRef>;  // the one that the preference has: others throw

enum class PreferenceOf { kNow, kDefault };

struct Preference;
std::span<const Preference> GetPrefsToSend();
// index: the number by which hosts know a setting.
const Preference* IndexToPref(int32_t index);  // null, reported: there is none of that number

// Of this context, or of the whole application. Nothing: it has no value.
std::optional<PreferenceValue> ReadPreference(const Preference& preference, JQContext* context, PreferenceOf which);
// The web server's switch is kept with its configuration only: else one that nobody has configured would run after the next start.
constexpr int32_t kWebServerToken = 208;
// Whether it was another one. The next start finds it, too, except for that switch; a default leaves no trace in the preference file.
bool ChangePreference(const Preference& preference, JQContext* context, const PreferenceValue& value);

// -- On the wire, big-endian: a size, and the value in as many bytes.

constexpr uint32_t kWord = sizeof(uint32_t);
void WritePrefValue(std::string* flatInOut, const std::optional<PreferenceValue>& value);
// The next one, of the preference's type. False: wrong lengths. Size 0 is no value.
[[nodiscard]] bool ReadPrefValue(std::span<const uint8_t>* dataInOut, const Preference& preference, std::optional<PreferenceValue>* value);

struct FlatPreferences {
    uint32_t count;
    std::string entries;
};
FlatPreferences FlattenPrefs(JQContext* context);
