// The kinds of program units. Files and hosts know them by these numbers.
#pragma once
#include <cstdint>

enum KQTypes : int16_t {
    kProbeKQ = 1,
    kStandardKQ = 2,
    kGlobalKQ = 4,
    kControlKQ = 6,
    kPxCallerKQ = 8,   // these two have no compiled code of their own: they pass a call on
    kPxCalleeKQ = 9,
    kSubSystemKQ = 10,
    kPolyKQ = 11,      // refused
    kFacadeKQ = 12,
    kStatechartKQ = 14,
    kLadderKQ = 15,
};
constexpr uint32_t kKQKinds = 16;
