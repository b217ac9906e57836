// The access lists that contexts and clients can set.
#pragma once
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/ContextConfig.h"
#include "files/paths/PathRef.h"
#include <string>
#include <vector>

class IKQServerSecurity;
IKQServerSecurity* GetKQServerSecurity();  // the interface for contexts

bool MayAccessKQ(const ContextConfig& config, const LinkIdentity& unit);  // checks the context's access list for units

enum class AccessListKind { kHosts, kUnits };

// Reports patterns in a setting's access list that can't be used, because their author believes
// that they work.
void TellOfUnusablePatterns(SettingNumber setting, OrNull<CPStrHandle> patterns);

// The number of a setting, and the configuration that contains it. If settings is null, changes are
// only valid for this run.
struct SavedSetting {
    SavedSetting(SettingNumber setting, OrNull<ConfigManager*> in = GetConfigManager()) : token(setting), settings(in) {}
    int32_t token;
    ConfigManager* settings;
};

// Replaces an access list, and saves it for the next start. Returns kArgErr if a pattern is
// invalid. After an error the old list remains.
[[nodiscard]] MgErr SetAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, SavedSetting saved, CPStrHandle* stored,
                                     OrNull<UHandle*> list, OrNull<CPStrHandle> defaults);
// Replaces an access list that a development host manages. Invalid patterns are stored, but not
// used.
[[nodiscard]] MgErr StoreAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, SavedSetting saved, CPStrHandle* stored,
                                       OrNull<UHandle*> list, OrNull<CPStrHandle> defaults);
