// Flags are an enumeration whose values are combined by operators. FLAGS gives the combined value the type of the
// enumeration, so a parameter's type shows which flags it accepts.
//     enum FileMarks : uint32_t { kUnmarked = 0, kHidden = 1, kLocked = 2 };
//     FLAGS(FileMarks)
#pragma once

#define FLAGS(Kind)                                                      \
    constexpr Kind operator|(Kind a, Kind b) { return Kind(+a | +b); }   \
    constexpr Kind operator&(Kind a, Kind b) { return Kind(+a & +b); }   \
    constexpr Kind operator^(Kind a, Kind b) { return Kind(+a ^ +b); }   \
    constexpr Kind operator~(Kind a) { return Kind(~+a); }               \
    constexpr Kind& operator|=(Kind& a, Kind b) { return a = a | b; }    \
    constexpr Kind& operator&=(Kind& a, Kind b) { return a = a & b; }
