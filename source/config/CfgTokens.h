// Numbers of settings, by which parts of the engine refer to them.
#pragma once
#include <cstdint>
#include <string>

// The number by which CfgToken finds a setting's name, from 1.
using SettingNumber = int32_t;

// Returns the name of a setting: the one in the resource file if it has one, else the engine's own, else "token" and the
// number.
std::string CfgToken(SettingNumber number);

// Path of the start-up application's file, whether it starts with the engine, and the folder for applications.
constexpr int32_t kApplicationPathSetting = 235, kLaunchAppSetting = 236, kApplicationFolderSetting = 237;
constexpr int32_t kTempFolderSetting = 1, kSearchPathSetting = 3, kDataFolderSetting = 357;
// Access rules: which development hosts and panel clients may connect, and which units' panels they can see.
constexpr int32_t kHostAccessSetting = 233, kPanelAccessSetting = 209, kPanelUnitsSetting = 210;
// The same for clients that call units, and for debuggers.
constexpr int32_t kClientAccessSetting = 181, kClientUnitsSetting = 182, kDebuggerAccessSetting = 444;
constexpr int32_t kServerPortSetting = 179, kServerLogPathSetting = 196, kServiceNameSetting = 474;
constexpr int32_t kMeasureLoadSetting = 240;
// Settings whose name is "token" and their number.
constexpr int32_t kOffScreenSetting = 29, kPreallocationSetting = 244, kFixedPointBits = 424, kFixedPointIntegerBits = 425, kFixedPointIsSigned = 426;
