// The names of the settings that the engine's parts know by number.
#pragma once
#include <cstdint>
#include <string>

// That of the resource file, which may name settings differently; else the engine's own; else "token" and the number.
std::string CfgToken(int32_t number);

// The start-up application's file, and whether it is started.
constexpr int32_t kApplicationPathSetting = 235, kLaunchAtBootSetting = 236;
