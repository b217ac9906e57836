/*
 * Converts between a variant's function type and the separate values that callers use for a
 * connector pane: pattern, time stamp, flags, and parallel arrays of terminal flags and types. The
 * reader fills the three arrays first, since only these steps report errors, and then sets the
 * single values; an error clears all outputs together. The writer doesn't edit the old type but
 * builds a new one and stores it when each part has been accepted. Pattern and time are packed the
 * same way in both directions.
 */
#include "core/times/Clock.h"
#include "services/variants/TypeEditing.h"
#include "types/kinds/containers/TDFunction.h"
#include <cmath>

constexpr int32_t kFirstPattern = 4800;  // number of the first resource with a picture of a pattern
// A type keeps pattern and variant in one number, with the variant in the lower three bits; shift
// and mask must change together. Pattern 4805 with variant 2 is stored as (5 << 3) | 2 = 42, and
// is read back as (42 >> 3) + 4800 = 4805 and 42 & 7 = 2.
constexpr int32_t kVariantBits = 3;
constexpr int32_t kVariantMask = 7;
constexpr double kMillisInSecond = 1000;

static MgErr FillFlags(const TDRFunction& type, UHandle array)
{
    return FillArray<uint32_t>(array, type.NumTerminals(), [&](uint32_t& flags, uint32_t i) {
        flags = type.GetTerminalFlags(i);
        return kNoErr;
    });
}

static MgErr FillThralls(std::span<const uint16_t> thralls, ThrallList* list)
{
    if (thralls.empty()) {
        // The element may still hold a list from the caller's earlier array. Freeing it leaves the
        // null handle that stands for no dependent terminals.
        Release(*list);
        return kNoErr;
    }
    // New elements start with a null handle, which FillArray can't dereference, so an empty array
    // is made here. A list that is already there is reused.
    const MgErr err = NeedArray(&list->terminals, sizeof(uint16_t));
    return err ? err : FillArray<uint16_t>(list->terminals, thralls.size(), [&](uint16_t& terminal, uint32_t i) {
        terminal = thralls[i];
        return kNoErr;
    });
}

static MgErr FillThrallLists(const TDRFunction& type, UHandle array)
{
    return FillArray<ThrallList>(array, type.GetNumElts(), [&](ThrallList& list, uint32_t i) {
        return FillThralls(type.GetThralledTerminals(uint16_t(i)), &list);
    });
}

static ATime128 TimeOf(const TDRFunction& type)
{
    uint32_t seconds, millis;
    type.GetExtraFlagWords(&seconds, &millis);
    // The second word holds milliseconds, so 250 becomes a fraction of 0.25 seconds.
    return ATime128(double(seconds), millis / kMillisInSecond);
}

MgErr GVariantTDR_GetKQInfo(FilledSlot paneSlot, int16_t* patternId, uint16_t* patternVariant, ATime128* timeStamp,
                            UHandle* terminalFlags, UHandle* terminalTypes, uint8_t* flag100, uint8_t* flag200,
                            uint8_t* flag400, uint8_t* flag800, UHandle* thrallLists)
{
    for (UHandle* array : {terminalFlags, terminalTypes, thrallLists})
        if (const MgErr err = NeedArray(array, sizeof(uint32_t)))
            return err;
    if (!HoldsVariant(paneSlot) || !patternId || !patternVariant || !timeStamp || !flag100 || !flag200 || !flag400 || !flag800)
        return kArgErr;
    const TDRFunction type(TypeInSlot(paneSlot));
    // A type of another kind sets the error here, so the steps below that query `type` are
    // skipped.
    MgErr err = type ? FillFlags(type, *terminalFlags) : kArgErr;
    if (!err)
        err = FillTypes(type, *terminalTypes);
    if (!err)
        err = FillThrallLists(type, *thrallLists);
    if (err) {
        *patternId = 0, *patternVariant = 0, *timeStamp = ATime128();
        EmptyArray<uint32_t>(*terminalFlags);
        EmptyArray<JqVariant*>(*terminalTypes);
        EmptyArray<ThrallList>(*thrallLists);
        return err;
    }
    *patternId = int16_t((type.GetConPanePattern() >> kVariantBits) + kFirstPattern);
    *patternVariant = uint16_t(type.GetConPanePattern() & kVariantMask);
    *timeStamp = TimeOf(type);
    *flag100 = type.HasFunctionFlag(kFunctionFlag0100);
    *flag200 = type.HasFunctionFlag(kFunctionFlag0200);
    *flag400 = type.HasFunctionFlag(kFunctionFlag0400);
    *flag800 = type.HasFunctionFlag(kFunctionExtraWords);
    return kNoErr;
}

static void SetTime(TDWFunction& td, const ATime128& time)
{
    // The fraction counts units of 2^-64 seconds: 2^62 gives 0.25 and is stored as 250
    // milliseconds. The cast in the next line drops parts of a millisecond.
    const double fraction = std::ldexp(double(time.GetFraction()), -64);
    td.SetExtraFlagWords(time.GetSeconds32(), uint32_t(fraction * kMillisInSecond));
}

MgErr GVariantTDR_ModifyKQ(FilledSlot slot, int32_t patternId, int32_t patternVariant, const ATime128* timeStamp,
                           UHandle* terminalFlags, UHandle* terminalTypes, Bool32 flag100, Bool32 flag200, uint8_t flag400,
                           uint8_t flag800)
{
    for (UHandle* array : {terminalFlags, terminalTypes})
        if (const MgErr err = NeedArray(array, sizeof(uint32_t)))
            return err;
    // Must follow NeedArray, which makes sure that the handle exists and the count fits its block.
    // The span points into the caller's block, so that block must not be resized while the span is
    // in use.
    const std::span<const uint32_t> flags = ElementsOf<uint32_t>(*terminalFlags);
    // These checks return before OrEmpty is involved, so arrays of different lengths leave the
    // variant unchanged. Two empty arrays pass and give a pane without terminals.
    if (!HoldsVariant(slot) || !timeStamp || flags.size() != ElementsOf<JqVariant*>(*terminalTypes).size())
        return kArgErr;
    return OrEmpty(slot, CodeOf([&] {
        TDWFunction td(static_cast<const char*>(nullptr));
        // The difference is negative for ids below 4800, so it is shifted as an unsigned number.
        // The mask keeps a large variant out of the pattern's bits: 9 becomes 1.
        td.SetConPanePattern(int16_t(uint32_t(patternId - kFirstPattern) << kVariantBits | uint32_t(patternVariant & kVariantMask)));
        td.SetFunctionFlag(kFunctionFlag0100, flag100);
        td.SetFunctionFlag(kFunctionFlag0200, flag200);
        td.SetFunctionFlag(kFunctionFlag0400, flag400);
        td.SetFunctionFlag(kFunctionExtraWords, flag800);
        SetTime(td, *timeStamp);
        MgErr err = kNoErr;
        for (size_t i = 0; i < flags.size() && !err; i++)
            err = td.AppendTerminalFlags(TerminalFlags(flags[i]));
        if (!err)
            err = AppendTypes(td, terminalTypes);
        return err ? err : StoreType(slot, td.CheckIn());
    }));
}
