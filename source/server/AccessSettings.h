// The access lists that contexts and clients set.
#pragma once
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/ContextConfig.h"
#include "files/paths/PathRef.h"
#include <string>
#include <vector>

class IKQServerSecurity;
IKQServerSecurity* GetKQServerSecurity();  // for the contexts

bool MayAccessKQ(const ContextConfig& config, const LinkIdentity& unit);  // by the context's list of units

enum class AccessListKind { kHosts, kUnits };

// Whoever has written one into the settings, by the setting's number, believes that it holds.
void TellOfUnusablePatterns(SettingNumber setting, OrNull<CPStrHandle> patterns);  // a setting that holds an access list

// The number of a setting, and the application's settings that it belongs to. Null: it holds for this run.
struct SavedSetting {
    SavedSetting(SettingNumber setting, OrNull<ConfigManager*> in = GetConfigManager()) : token(setting), settings(in) {}
    int32_t token;
    ConfigManager* settings;
};

// New patterns in place of the old ones, which stay after an error. The next start finds them. kArgErr: one of them is no pattern.
[[nodiscard]] MgErr SetAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, SavedSetting saved, CPStrHandle* stored,
                                     OrNull<UHandle*> list, OrNull<CPStrHandle> defaults);
// The same for a list that a development host keeps: what is no pattern stays in it, and is not used.
[[nodiscard]] MgErr StoreAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, SavedSetting saved, CPStrHandle* stored,
                                       OrNull<UHandle*> list, OrNull<CPStrHandle> defaults);
