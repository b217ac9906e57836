/*
 * Keeps the terminal flags, thralls, pattern and flag words of a function type beside the elements
 * held by its base class, and hashes, compares, sorts, saves and reads them. Edits go through
 * ChangePane, which clears the hash; the reference classes reach the same pane through the pointer
 * they hold. GetFlatSizeForSaving must count exactly the bytes that FlattenTDPartsForSaving
 * writes, and ConstructTD reads them back in the same order, with the version selecting the form.
 * The data methods defined here only report a warning and answer with an error or 0.
 */
#include "types/kinds/containers/TDFunction.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDUtilities.h"
#include <algorithm>

// Versions that save functions in an older form. Each constant is the last such version.
static constexpr uint32_t kLastShortTerminalFlagsVersion = 0x10004016;  // terminal flags have 16 bits
// These bounds aren't in numeric order: from 0x08006015 up to this version a thrall count is
// written, but it is 0, as SavedThralls returns nothing.
static constexpr uint32_t kLastVersionWithoutThralls = 0x08008005;      // thralls aren't saved
static constexpr uint32_t kLastVersionWithoutThrallCount = 0x08006014;
static constexpr uint32_t kLastThrallsFromOneVersion = 0x0820600F;      // thralls are saved without adding 1
static constexpr int16_t kFunctionRecursive = int16_t(0x8000);          // flag: followed by a type that this engine doesn't have

// Clears the hash once, at the call. Finish the changes before the hash is computed again: a
// reference kept for longer would change the pane without clearing it.
TDFunctionImp::Pane& TDFunctionImp::ChangePane()
{
    ClearHash();
    return m_pane;
}

MgErr TDFunctionImp::AddThrall(uint16_t terminal, uint16_t thrall)
{
    // Newer files store the number plus 1, so 254 becomes 255, the largest byte. 255 would wrap to
    // 0, which ends a list.
    if (thrall >= 255)
        return kArgErr;
    // The map and the vector can allocate, so the insertion runs inside CodeOf, whose error code
    // goes to the caller.
    return CodeOf([&] {
        std::vector<uint16_t>& thralls = ChangePane().thralls[terminal];
        if (std::ranges::find(thralls, thrall) == thralls.end())
            thralls.push_back(thrall);
    });
}

// Identity

uint32_t TDFunctionImp::ComputeHashValue() const
{
    const Pane& pane = m_pane;
    uint32_t hash = TDMultiContainerImp::ComputeHashValue() + uint32_t(pane.pattern + pane.functionFlags) + pane.extraWords[0] + pane.extraWords[1];
    // Rotates by one more bit for each value, so the order of the values counts as well as their
    // sum.
    auto add = [&hash, count = 0u](uint32_t value) mutable { hash = RotateLeft32(hash + value, ++count); };
    // std::ref is needed because for_each takes its function by value: with a copy, the next loop
    // would start again from the old count.
    std::ranges::for_each(pane.terminalFlags, std::ref(add));
    // The map is walked in the order of its keys, so it doesn't matter in which order terminals
    // got their thralls.
    for (const auto& [terminal, thralls] : pane.thralls) {
        add(terminal);
        std::ranges::for_each(thralls, std::ref(add));
    }
    return hash;
}

bool TDFunctionImp::IsSameAs(const TDImp& other) const
{
    // Compares the whole pane, including the values of the extra words, which CmpTD leaves out.
    // The cast is reached only after the base comparison has passed.
    return this == &other || (TDMultiContainerImp::IsSameAs(other) && m_pane == static_cast<const TDFunctionImp&>(other).m_pane);
}

void TDFunctionImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDMultiContainerImp::MemberCloneOrCheckOut(instance);
    if (instance)
        static_cast<TDFunctionImp&>(*instance).m_pane = m_pane;
}

void TDFunctionImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDMultiContainerImp::MemberCheckIn(instance);
    // The pane is copied as a whole, here and in MemberCloneOrCheckOut, so a new field in it needs
    // no extra code. The test follows the base call because that call can change the pointer.
    if (instance)
        static_cast<TDFunctionImp&>(*instance).m_pane = m_pane;
}

// Saving

static bool HasShortTerminalFlags(uint32_t version) { return version <= kLastShortTerminalFlagsVersion; }

// Returns for each element its thralls and a zero; nothing if no terminal has thralls. Old versions save a thrall without adding
// 1, so they can't save one with number 0.
std::vector<uint8_t> TDFunctionImp::SavedThralls(uint32_t version) const
{
    std::vector<uint8_t> saved;
    if (m_pane.thralls.empty() || version <= kLastVersionWithoutThralls)
        return saved;
    // The position of a list tells its terminal, so a terminal without thralls still gets its
    // zero. With three elements, where terminal 1 has thralls 0 and 4, newer versions get 0, 1, 5,
    // 0, 0; versions that don't add 1 get 0, 4, 0, 0.
    for (uint32_t i = 0; i < GetNumElts(); i++) {
        const auto entry = m_pane.thralls.find(uint16_t(i));
        if (entry != m_pane.thralls.end())
            for (const uint16_t thrall : entry->second)
                if (const uint8_t byte = uint8_t(thrall + (version > kLastThrallsFromOneVersion)))
                    saved.push_back(byte);
        saved.push_back(0);
    }
    return saved;
}

// Size of the 16-bit count in front of the thralls. Writing and reading also use it to test
// whether there is a count at all.
static int32_t ThrallCountSize(uint32_t version) { return version > kLastVersionWithoutThrallCount ? 2 : 0; }

MgErr TDFunctionImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    const uint32_t version = writer->GetVersion();
    // Three terminals without thralls or extra words take 4 + 12 + 2 = 18 bytes in the newest
    // form, besides the element count and the elements. With short flags it is 4 + 6 + 2 = 12. The
    // 4 bytes are the function flags and the pattern.
    const int32_t flagsSize = int32_t(m_pane.terminalFlags.size()) * (HasShortTerminalFlags(version) ? 2 : 4);
    const int32_t thrallsSize = ThrallCountSize(version) + int32_t(SavedThralls(version).size());
    const int32_t extraSize = m_pane.functionFlags & kFunctionExtraWords ? 8 : 0;
    return FlatSizeWithElements(GetElts(), TDDataWriter::GetVariableSizeFieldSize(GetNumElts()) + 4 + flagsSize + thrallsSize + extraSize, size,
                                writer, index);
}

MgErr TDFunctionImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDMultiContainerImp::FlattenTDPartsForSaving(writer))
        return err;
    writer->WriteI16(m_pane.functionFlags);
    writer->WriteI16(m_pane.pattern);
    // The number of flag words isn't written. ConstructTD reads one for each element, so the two
    // counts must be equal. The short form drops the upper 16 bits.
    for (const uint32_t flags : m_pane.terminalFlags)
        if (HasShortTerminalFlags(writer->GetVersion()))
            writer->WriteI16(int16_t(flags));
        else
            writer->WriteU32(flags);
    const std::vector<uint8_t> thralls = SavedThralls(writer->GetVersion());
    // The count has 16 bits, so a longer map is refused instead of being written with a wrapped
    // count.
    if (thralls.size() > UINT16_MAX)
        return kFlattenedDataErr;
    if (ThrallCountSize(writer->GetVersion()))
        writer->WriteU16(uint16_t(thralls.size()));
    writer->WriteBytes(thralls.data(), uint32_t(thralls.size()));
    // Must be the same test as in GetFlatSizeForSaving and ConstructTD, or size, writing and
    // reading go out of step.
    if (m_pane.functionFlags & kFunctionExtraWords)
        for (const uint32_t word : m_pane.extraWords)
            writer->WriteU32(word);
    return writer->GetError();
}

MgErr TDFunctionImp::ReadThralls(TDDataReader* reader)
{
    const bool fromZero = reader->GetVersion() > kLastThrallsFromOneVersion;
    // The count is read before the position is taken, so `start` lies behind it and the check
    // below covers the lists alone.
    const uint32_t size = reader->ReadU16(), start = reader->GetBuffer()->GetBytesRead();
    // A size of 0 means that no lists follow, not even their zeros. Otherwise there is one list
    // for each element. A byte of 5 means thrall 4 in newer versions and thrall 5 in older ones.
    for (uint32_t i = 0; size && i < GetNumElts(); i++)
        while (const uint8_t thrall = reader->ReadU8())
            if (const MgErr err = AddThrall(uint16_t(i), uint16_t(thrall - fromZero)))
                return err;
    if (fromZero && reader->GetBuffer()->GetBytesRead() - start != size && !reader->GetError())
        DBG_REPORT(kDWarn, "How could we have read more bytes than the size of the thrall map?");
    return reader->GetError();
}

MgErr TDFunctionImp::ConstructTD(TDDataReader* reader)
{
    if (const MgErr err = TDMultiContainerImp::ConstructTD(reader))
        return err;
    // ReadThralls fills this same pane through AddThrall, so the reference stays good across that
    // call.
    Pane& pane = ChangePane();
    pane.functionFlags = FunctionFlags(reader->ReadI16());
    pane.pattern = reader->ReadI16();
    // Short flags pass through uint16_t so that they aren't sign-extended: 0x8000, the dynamic
    // dispatch flag, would otherwise become 0xFFFF8000 and set flags that weren't saved.
    MgErr err = CodeOf([&] {
        for (uint32_t i = 0; i < GetNumElts(); i++)
            pane.terminalFlags.push_back(HasShortTerminalFlags(reader->GetVersion()) ? uint16_t(reader->ReadI16()) : reader->ReadU32());
    });
    if (!err && ThrallCountSize(reader->GetVersion()))
        err = ReadThralls(reader);
    if (err)
        return err;
    // These words lie directly behind the thralls, so they are read only once those have been read
    // without an error.
    if (pane.functionFlags & kFunctionExtraWords)
        for (uint32_t& word : pane.extraWords)
            word = reader->ReadU32();
    // An unsupported recursive function takes precedence over an error of the reader.
    return pane.functionFlags & kFunctionRecursive ? kNotSupportedErr : reader->GetError();
}

// Comparison

uint32_t TDFunctionImp::CmpTerminal(const TDFunctionImp& other, uint32_t terminal, CmpFlags flags, bool matchThralls) const
{
    // CmpTD has checked that both functions have the same number of elements, so one index fits
    // both.
    const TDImp *own = GetElts()[terminal].Get(), *others = other.GetElts()[terminal].Get();
    const TerminalFlags ownFlags = terminal < m_pane.terminalFlags.size() ? TerminalFlags(m_pane.terminalFlags[terminal]) : kTerminalPlain;
    // Tells whether this element is compared with kCmpNoTypedefs. If the caller passes that flag,
    // only dynamic dispatch terminals keep it. In an override comparison an output gets it if the
    // thralls match and the other function has an entry for it, and another terminal gets it if
    // both types pass IsUDClassInst.
    bool isFree = false;
    if (flags & kCmpNoTypedefs)
        isFree = ownFlags & kTerminalDynamicDispatch;
    else if ((flags & kCmpOverride) && (ownFlags & kTerminalOutput))
        isFree = matchThralls && other.m_pane.thralls.contains(uint16_t(terminal));
    else if (flags & kCmpOverride)
        isFree = own->IsUDClassInst() && others->IsUDClassInst();
    // Both flags are removed first, since they only steer the choice above; the element sees just
    // its outcome.
    const int32_t elementFlags = (flags & ~(kCmpNoTypedefs | kCmpOverride)) | (isFree ? kCmpNoTypedefs : 0);
    const uint32_t result = CmpTDImp(own, others, elementFlags);
    return flags & kCmpNoElementSizes ? result & ~kDiffSizes : result;
}

static bool SameTerminals(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b, uint32_t mask)
{
    // Lists of different lengths are unequal too. With the mask 0x9100 of a callable comparison,
    // 0x500 and 0x100 match, as both leave 0x100.
    return std::ranges::equal(a, b, [mask](uint32_t x, uint32_t y) { return (x & mask) == (y & mask); });
}

uint32_t TDFunctionImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    // Differences that end the loop over the terminals. kDiffParts isn't one of them, so after a
    // difference in the pane the elements can still add theirs.
    constexpr uint32_t kDecided = kDiffFields | kDiffDims | kDiffType | kDiffClass;
    if (!other->IsFunction())
        return kDiffType;
    const auto& function = *static_cast<const TDFunctionImp*>(other);
    const Pane &own = m_pane, &others = function.m_pane;
    // Only the presence of extra words is compared here, not their values.
    if ((own.functionFlags ^ others.functionFlags) & kFunctionExtraWords)
        return kDiffType;
    if (GetNumElts() != function.GetNumElts())
        return kDiffFields;

    // A callable comparison ignores the other terminal flags, such as in-place and stomped.
    const TerminalFlags noticed = flags & kCmpCallable ? kTerminalOutput | kTerminalRequired | kTerminalDynamicDispatch : TerminalFlags(UINT32_MAX);
    const bool sameThralls = own.thralls == others.thralls;
    // The exclusive or leaves the bits that differ, and a difference in kTDCheckedIn alone is
    // allowed. A callable comparison skips both kinds of flags.
    const bool sameFlags = (flags & kCmpCallable) || (!((Flags() ^ other->Flags()) & ~kTDCheckedIn) && own.functionFlags == others.functionFlags);
    const bool samePane = sameFlags && own.pattern == others.pattern && SameTerminals(own.terminalFlags, others.terminalFlags, noticed) &&
                          (sameThralls || (flags & kCmpNoThralls));
    uint32_t result = samePane ? 0 : kDiffParts;
    // Two empty maps are equal but give false here, so functions without thralls don't relax the
    // comparison of an output.
    const bool matchThralls = sameThralls && !others.thralls.empty() && !(flags & kCmpNoThralls);
    for (uint32_t i = 0; i < GetNumElts() && !(result & kDecided); i++)
        result |= CmpTerminal(function, i, flags, matchThralls);
    return result;
}

int32_t TDFunctionImp::CompareForSorting(const TDImp* other) const
{
    const Pane &own = m_pane, &others = static_cast<const TDFunctionImp*>(other)->m_pane;
    // The 16-bit values are widened to int before the subtraction, so it can't overflow.
    if (const int32_t order = own.pattern != others.pattern ? own.pattern - others.pattern : own.functionFlags - others.functionFlags)
        return order;
    // Compared instead of subtracted, because the difference may not fit: 3000000000 - 0 would
    // turn negative as an int32_t.
    for (int32_t i : {0, 1})
        if (own.extraWords[i] != others.extraWords[i])
            return own.extraWords[i] > others.extraWords[i] ? 1 : -1;
    if (const int32_t order = TDMultiContainerImp::CompareForSorting(other))
        return order;
    // Shorter lists sort first; the flags themselves decide only between lists of equal length.
    if (own.terminalFlags.size() != others.terminalFlags.size())
        return own.terminalFlags.size() > others.terminalFlags.size() ? 1 : -1;
    const auto order = own.terminalFlags <=> others.terminalFlags;
    return (order > 0) - (order < 0);
}

int32_t TDFunctionImp::DefinedType(Bool32 fallback) const
{
    // Gives 1 for a function without terminals, whatever the fallback, since all_of holds for an
    // empty range.
    return std::ranges::all_of(GetElts(), [&](const TDImpPtr& element) { return element->DefinedType(fallback); });
}

bool TDFunctionImp::IsSemiGeneric() const
{
    // One generic element is enough, and a function without terminals isn't semi-generic.
    return std::ranges::any_of(GetElts(), [](const TDImpPtr& element) { return element->IsGeneric() || element->IsSemiGeneric(); });
}

void TDFunctionImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRFunction, TDWFunction>(this, visitor); }

// Data: functions have none

static MgErr Refuse(const char* message, MgErr answer = kArgErr)
{
    // The default answer is an error. Sizes and the alignment answer 0 instead, and so do
    // DeflateData and ShrinkData, whose callers therefore see no error.
    DBG_REPORT(kDWarn, message);
    return answer;
}

int32_t TDFunctionImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const { return Refuse("What's the caller doing?", 0); }
MgErr TDFunctionImp::InflateDefData(void*, InflateKeep, InflateClear) const { return Refuse("InflateDefData makes no sense on a function TD!"); }

MgErr TDFunctionImp::DeflateData(OrNull<void*> datum, void* datumEnd, int32_t) const
{
    return Refuse("DeflateData makes no sense on a function TD!", 0);
}

MgErr TDFunctionImp::ShrinkData(void* datum, void* datumEnd, int32_t) const { return Refuse("ShrinkData makes no sense on a function TD!", 0); }

int32_t TDFunctionImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return Refuse("why are we flattening a function TD?", 0);
}

// There is no result to return, so the error is left in the reader.
void TDFunctionImp::ReadDatum(JQDataReader* reader, OrNull<void*>) const { reader->SetError(Refuse("ReadData makes no sense on a functions TD!")); }

MgErr TDFunctionImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    return Refuse("CopyData makes no sense on a function TD!");
}

MgErr TDFunctionImp::CopyDataConvertCore(const TDImp*, const void*, void*, int32_t) const
{
    return Refuse("CopyDataConvert makes no sense on a function TD!");
}
MgErr TDFunctionImp::ResetToDefaultData(void*) const { return Refuse("ResetToDefaultData makes no sense on a function TD!"); }

// References

static TDFunctionImp* Function(const TDR& td) { return static_cast<TDFunctionImp*>(td.GetTDImpPtr().Get()); }

const TDFunctionImp::Pane& TDRFunction::Pane() const
{
    if (m_td)
        return Function(*this)->GetPane();
    // Lives until the program ends, so getters can return references into it and need no null test
    // of their own.
    static const TDFunctionImp::Pane none;
    return none;
}

// The range test also covers a null reference, which has 0 terminals.
TerminalFlags TDRFunction::GetTerminalFlags(uint32_t terminal) const { return terminal < NumTerminals() ? TerminalFlags(Pane().terminalFlags[terminal]) : kTerminalPlain; }

// Leaves both targets unchanged for a null reference, so callers should set them beforehand.
void TDRFunction::GetExtraFlagWords(OrNull<uint32_t*> first, OrNull<uint32_t*> second) const
{
    if (m_td && first)
        *first = Pane().extraWords[0];
    if (m_td && second)
        *second = Pane().extraWords[1];
}

std::span<const uint16_t> TDRFunction::GetThralledTerminals(uint16_t terminal) const
{
    // The returned span points into the pane and is valid only until these thralls change.
    const auto entry = GetThralls().find(terminal);
    return entry == GetThralls().end() ? std::span<const uint16_t>() : entry->second;
}

bool TDRFunction::IsThralledTo(uint16_t output, uint16_t terminal) const
{
    // With thralls {1}, an output is thralled to 1; with {1, 2} it is thralled to neither.
    const std::span<const uint16_t> thralls = GetThralledTerminals(output);
    return IsOutputTerminal(output) && thralls.size() == 1 && thralls[0] == terminal;
}

void TDWFunction::SetConPanePattern(int16_t pattern)
{
    if (m_td)
        Function(*this)->ChangePane().pattern = pattern;
}

void TDWFunction::SetFunctionFlags(FunctionFlags flags)
{
    if (m_td)
        Function(*this)->ChangePane().functionFlags = flags;
}

void TDWFunction::SetFunctionFlag(FunctionFlags flag, bool on)
{
    // For a null reference this starts from plain flags, and SetFunctionFlags then does nothing.
    const FunctionFlags flags = m_td ? Function(*this)->GetPane().functionFlags : kFunctionPlain;
    SetFunctionFlags((on ? flags | flag : flags & ~flag));
}

void TDWFunction::SetExtraFlagWords(uint32_t first, uint32_t second)
{
    if (!m_td)
        return;
    uint32_t(&words)[2] = Function(*this)->ChangePane().extraWords;
    words[0] = first;
    words[1] = second;
}

MgErr TDWFunction::AppendTerminalFlags(TerminalFlags flags)
{
    // Unlike the setters without a result, this tells the caller about a null reference.
    return m_td ? CodeOf([&] { Function(*this)->ChangePane().terminalFlags.push_back(flags); }) : kFailureErr;
}

MgErr TDWFunction::SetTerminalFlags(TerminalFlags flags, uint32_t terminal)
{
    if (!m_td)
        return kFailureErr;
    std::vector<uint32_t>& all = Function(*this)->ChangePane().terminalFlags;
    if (terminal >= all.size())
        return kArgErr;
    // Replaces the whole word, so flags that should stay must be passed again.
    all[terminal] = flags;
    return kNoErr;
}

MgErr TDWFunction::ReserveTerminals(uint32_t count)
{
    // Only makes room: NumTerminals doesn't change until flags are appended.
    return m_td ? CodeOf([&] { Function(*this)->ChangePane().terminalFlags.reserve(count); }) : kFailureErr;
}

MgErr TDWFunction::AddThrall(uint16_t terminal, uint16_t thrall) { return m_td ? Function(*this)->AddThrall(terminal, thrall) : kFailureErr; }

const TDR& GetFctnTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRFunction(nullptr); });
}
