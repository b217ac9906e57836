// Whether the engine runs without a user who could answer alerts. Use on the main thread only.
#pragma once
#include <cstdint>

inline constinit int32_t gUnattended = 0;  // set temporarily by code that loads files and wants no alerts
inline int32_t IsUnattended() { return gUnattended != 0; }
