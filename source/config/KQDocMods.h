// What has changed in a program unit since it was loaded or saved, one bit for each kind of change.
#pragma once
#include "config/KQFlags.h"
#include "platform/OutsideApi.h"

// Converts implicitly to and from uint64_t, so &, |, ~ and tests in an `if` work on the plain
// integer, and the result turns back into this type where one is expected.
class KQDocMods {
public:
    constexpr KQDocMods(uint64_t bits = 0) : m_high(uint32_t(bits >> 32)), m_low(uint32_t(bits)) {}
    constexpr operator uint64_t() const { return uint64_t(m_high) << 32 | m_low; }

private:
    // Two halves need just the alignment of a uint32_t, and the high half comes first in memory
    // whatever the machine's byte order. Bit 63 is stored as m_high 0x80000000 and m_low 0.
    uint32_t m_high, m_low;
};

using KQHistoryFlags = KQFlagSet<7>;  // how a unit records its history

constexpr KQDocMods dmKQHasFPModsMask = 1ull << 0;
constexpr KQDocMods dmKQHasBDModsMask = 1ull << 1;
constexpr KQDocMods dmKQVersConvertMask = 1ull << 2;
constexpr KQDocMods dmKQConPaneChgMask = 1ull << 3;
constexpr KQDocMods dmKQIconEditedMask = 1ull << 4;
constexpr KQDocMods dmKQRecompiledMask = 1ull << 5;
constexpr KQDocMods dmKQSubKQCallChgMask = 1ull << 6;
constexpr KQDocMods dmKQLockedChgMask = 1ull << 7;
constexpr KQDocMods dmKQAttributeChgMask = 1ull << 8;
constexpr KQDocMods dmKQFileSystemChgMask = 1ull << 9;
constexpr KQDocMods dmKQDocumentationChgMask = 1ull << 10;
constexpr KQDocMods dmKQMachineConvertMask = 1ull << 11;
constexpr KQDocMods dmKQDataLogFileChgMask = 1ull << 12;
constexpr KQDocMods dmKQSubroutineChgMask = 1ull << 13;
constexpr KQDocMods dmKQReentrancyChgMask = 1ull << 14;
constexpr KQDocMods dmKQPrintSettingChgMask = 1ull << 15;
constexpr KQDocMods dmKQTypeDefChgMask = 1ull << 16;
constexpr KQDocMods dmKQTypeLibChgMask = 1ull << 17;
constexpr KQDocMods dmKQImportStringsMask = 1ull << 18;
constexpr KQDocMods dmKQESysChgMask = 1ull << 19;
constexpr KQDocMods dmKQSubSysCallChgMask = 1ull << 20;
constexpr KQDocMods dmKQLibMembershipMask = 1ull << 21;
constexpr KQDocMods dmKQMethSigChgMask = 1ull << 22;
constexpr KQDocMods dmKQSubKQNodeSetupChgMask = 1ull << 23;
constexpr KQDocMods dmKQAutoRecoverMask = 1ull << 24;
constexpr KQDocMods dmKQSubKQCallxFunMask = 1ull << 25;
constexpr KQDocMods dmKQTimeCriticalityChgMask = 1ull << 26;
constexpr KQDocMods dmKQCompilingAttributeChgMask = 1ull << 27;
constexpr KQDocMods dmKQRTDoesNotCareAttributeChgMask = 1ull << 28;
constexpr KQDocMods dmKQUDFChgMask = 1ull << 29;
constexpr KQDocMods dmKQLastRegularDocMod = dmKQUDFChgMask;
// Lies apart from the regular bits, which end at bit 29; bits 30 to 62 have no name here.
constexpr KQDocMods kLastKQDocMod = 1ull << 63;
constexpr KQDocMods dmKQEditSinceLastContextApply = kLastKQDocMod;

// Older files and clients know only 32 bits. The bits up to kLastOldKQDocMod mean the same in both forms.
constexpr KQDocMods kLastOldKQDocMod = dmKQTimeCriticalityChgMask;
// Bit 26 doubled, less 1, is 0x07FFFFFF, so the mask covers bits 27 to 63.
constexpr KQDocMods kNewKQDocModsMask = ~(uint64_t(kLastOldKQDocMod) * 2 - 1);
// Keeps bits 0 to 26, turns bit 63 into 0x08000000 and adds 0x10000000 if there is any change; no
// change gives 0. dmKQUDFChgMask alone has no old bit, so it gives 0x10000100. Bits 27 and 28
// differ in meaning between the forms, so an old value can't simply be widened to KQDocMods.
CPP_API uint32_t ConvertToOldStyleKQDocMod(const KQDocMods& mods);
