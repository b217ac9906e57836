// Flags are an enumeration whose values are added up. With FLAGS behind it, what the operators make of them has its type, too: so a
// parameter's type says which flags it takes.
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
