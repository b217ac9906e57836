// Whether anybody is there to answer alerts. Main thread.
#pragma once
#include <cstdint>

inline constinit int32_t gUnattended = 0;  // set for a while by whoever loads without wanting alerts
inline int32_t IsUnattended() { return gUnattended != 0; }
