// The names of the settings that the engine's parts know by number.
#pragma once
#include <cstdint>
#include <string>

// By which CfgToken knows the name of a setting, from 1.
using SettingNumber = int32_t;

// That of the resource file, which may name settings differently; else the engine's own; else "token" and the number.
std::string CfgToken(SettingNumber number);

// The start-up application's file.
constexpr int32_t kApplicationPathSetting = 235;
// Who may come, as development host or panel client, and which units' panels can be seen.
constexpr int32_t kHostAccessSetting = 233, kPanelAccessSetting = 209, kPanelUnitsSetting = 210;
constexpr int32_t kServerPortSetting = 179, kServerLogPathSetting = 196;
// Without names of their own
constexpr int32_t kPreallocationSetting = 244, kFixedPointBits = 424, kFixedPointIntegerBits = 425, kFixedPointIsSigned = 426;
