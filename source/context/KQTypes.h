// The kinds of program units. Files and hosts know them by these numbers.
#pragma once
#include <cstdint>
#include <initializer_list>

enum KQTypes : int16_t {
    kProbeKQ = 1,
    kStandardKQ = 2,
    kGlobalKQ = 4,
    kControlKQ = 6,
    kPxCallerKQ = 8,   // this and the next are proxies: they have no compiled code, and pass each call on
    kPxCalleeKQ = 9,
    kSubSystemKQ = 10,
    kPolyKQ = 11,      // not supported: such units are refused
    kFacadeKQ = 12,
    kStatechartKQ = 14,
    kLadderKQ = 15,
};
constexpr uint32_t kKQKinds = 16;

// A set of unit kinds. Numbers that are no kind belong to no set.
class KQKindSet {
public:
    constexpr KQKindSet(std::initializer_list<int32_t> kinds)  // takes KQTypes and other numbers below kKQKinds
    {
        for (const int32_t kind : kinds)
            m_bits |= 1u << kind;
    }
    constexpr bool Has(KQTypes kind) const { return uint32_t(kind) < kKQKinds && m_bits >> kind & 1; }

private:
    uint32_t m_bits = 0;
};
// Kinds 7 and 13 have no names here, but files may contain such units.
// Units in kKQsWithDiagram can be debugged, compared, inlined and called.
constexpr KQKindSet kKQsWithDiagram = {kStandardKQ, kSubSystemKQ, kFacadeKQ, 13, kStatechartKQ, kLadderKQ};
constexpr KQKindSet kKQsForReferences = {kStandardKQ, kGlobalKQ, kControlKQ, 7, kSubSystemKQ, kPolyKQ, kFacadeKQ, 13, kStatechartKQ, kLadderKQ};
constexpr KQKindSet kKQsWithCode = {kProbeKQ, kStandardKQ, kGlobalKQ, kControlKQ, 7, kSubSystemKQ, kPolyKQ, kFacadeKQ, 13, kStatechartKQ, kLadderKQ};
constexpr KQKindSet kKQsThatRun = {kStandardKQ, kPxCallerKQ, kSubSystemKQ, kPolyKQ, kFacadeKQ, 13, kStatechartKQ, kLadderKQ};
