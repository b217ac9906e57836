// The settings that the development host shows to its user, who can change them: those of the remote-call and web servers, access
// lists, and the start-up application. Host and engine refer to them by number. Main thread only.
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

// Each preference has a value of one of these types. The functions throw if they get another one.
using PreferenceValue = std::variant<int32_t, std::vector<std::string>, PathRef>;

enum class PreferenceOf { kNow, kDefault };

struct Preference;
std::span<const Preference> GetPrefsToSend();
// Returns the preference that hosts know by this number. If there is none, that is reported, and the result is null.
const Preference* IndexToPref(int32_t index);

// Reads a preference of this context, or of the whole application. The result is empty if it has no value.
std::optional<PreferenceValue> ReadPreference(const Preference& preference, JQContext* context, PreferenceOf which);
// The switch of the web server is only stored with the server's configuration: else a server that was never configured would run after
// the next start.
constexpr int32_t kWebServerToken = 208;
// Changes a preference, and returns true if its value was different. The value is also saved for the next start, except for the web
// server's switch; a default value is removed from the preference file instead.
bool ChangePreference(const Preference& preference, JQContext* context, const PreferenceValue& value);

// -- The form in messages, big-endian: the size of the value, followed by the value.

constexpr uint32_t kWord = sizeof(uint32_t);
void WritePrefValue(std::string* flatInOut, const std::optional<PreferenceValue>& value);
// Reads the next value, which must have the preference's type. Returns false if a length is wrong. Size 0 means no value.
[[nodiscard]] bool ReadPrefValue(std::span<const uint8_t>* dataInOut, const Preference& preference, std::optional<PreferenceValue>* value);

struct FlatPreferences {
    uint32_t count;
    std::string entries;
};
FlatPreferences FlattenPrefs(JQContext* context);
