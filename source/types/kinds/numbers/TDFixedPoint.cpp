/*
 * Describes fixed-point numbers and moves their values between memory, flat data and other numeric
 * types. A type consists of a format (word length, integer word length, sign) and a range with a
 * step inside that format. SetFormat resets the range to the full one, so a narrower range must be
 * set after it. A datum is a 64-bit word, followed by a status byte if the type includes overflow
 * status. Values from flat data are limited to the range as raw words, or through StoreValue for
 * old versions, which also serves conversions. Two version limits decide which parts of a type and
 * of a datum are saved.
 */
#include "types/kinds/numbers/TDFixedPoint.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/CompilerTargetInfo.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDVisitor.h"
#include <bit>
#include <cstring>

// Last versions that save fixed-point numbers in an older form
static constexpr uint32_t kLastVersionAsDouble = 0x08208002;             // saved as doubles
// Up to this version neither the status byte of a datum nor the flag for it in a type is saved.
static constexpr uint32_t kLastVersionWithoutOverflowStatus = 0x08508002;

// The status byte follows the 64-bit word, so this is also the size of a datum that has no status.
static constexpr uint32_t kStatusOffset = 8;

const TDR& GetFixedPointTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRFixedPoint(); });
}

TDFixedPointImp::TDFixedPointImp(const TDNameImpPtr& nameOrNone, const TDTypedefImpPtr& typedefOrNone) : TDNumericImp(nameOrNone, typedefOrNone)
{
    // The settings are read once, here; changing them later leaves existing descriptors as they
    // are.
    const FixedPointConfigSettings& encoding = gFixedPointConfigSettings;
    SetFormat(FXP(encoding.wordLength, encoding.integerWordLength, encoding.isSigned));
}

void TDFixedPointImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRFixedPoint, TDWFixedPoint>(this, visitor); }

int32_t TDFixedPointImp::DefinedType(Bool32) const
{
    if (m_wl == 0)
        DBG_REPORT(kDWarnInternal, "Can't have 0 significant bits!");
    return m_wl != 0;
}

int32_t TDFixedPointImp::DecimalDigitsForAutoPrecision() const { return FXPDecimalDigitsForAutoPrecision(m_wl, m_iwl); }

// Encoding

void TDFixedPointImp::SetFlags(int32_t flags)
{
    // The hash is computed from flags, lengths and range, so a kept hash is invalid after a
    // change. The new flags replace all old ones, the sign included, so a caller must pass or
    // restore what it wants to keep.
    ClearHash();
    m_flags = uint16_t(flags);
}

void TDFixedPointImp::SetRange(const FXP& min, const FXP& max, const FXP& step)
{
    ClearHash();
    // ComputeHashValue adds up the raw bits of these values, so equal values have to be stored in
    // one form to give equal hashes.
    m_min = min.Normalize();
    m_max = max.Normalize();
    m_delta = step.Normalize();
}

// Sets the format, and a range that covers all its values.
void TDFixedPointImp::SetFormat(const FXP& format)
{
    m_wl = uint16_t(format.WordLength());
    m_iwl = format.IntegerWordLength();
    SetField(kSigned, format.IsSigned() ? kSigned : 0);
    // Signed with 8 bits, 4 of them integer bits, this gives a range of -8 to 7.9375 and a step of
    // 0.0625. Any narrower range set before is lost.
    SetRange(format.MinValue(), format.MaxValue(), format.Delta());
}

// Two of the three lengths are enough. A word of 16 bits with 12 fraction bits gets 4 integer
// bits; 4 integer and 12 fraction bits give a word of 16. If both word and integer length are
// given, fractionBits is ignored.
void TDFixedPointImp::SetEncoding(bool isSigned, int32_t wordLength, int32_t integerWordLength, int32_t fractionBits)
{
    if (wordLength == kFXPInvalidWordLength)
        wordLength = integerWordLength + fractionBits;
    else if (integerWordLength == kFXPInvalidPartLength)
        integerWordLength = wordLength - fractionBits;
    SetFormat(FXP(wordLength, integerWordLength, isSigned));
}

void TDFixedPointImp::SetEncodingFromDoubles(int32_t wordLength, int32_t integerWordLength, double min, double max, double step)
{
    // The sign is the one that the type already has. The format comes first because it sets m_min
    // and m_max to its limits, which then bound the arguments: for an unsigned 8-bit integer
    // format, -5 to 300 becomes 0 to 255.
    SetFormat(FXP(wordLength, integerWordLength, IsSigned()));
    SetRange(std::max(FXP::InitFromFloat64(min), m_min), std::min(FXP::InitFromFloat64(max), m_max), FXP::InitFromFloat64(step));
}

// Limits the lengths of a format to those that the target can compute with.
static FXP Tightened(OrNull<const ICompilerTargetInfo*> target, int32_t wordLength, int32_t integerWordLength, bool isSigned)
{
    // Without a target the general limit holds. Shortening the word while the integer length stays
    // costs fraction bits: 40 bits with 20 integer bits, cut to 32, keep 12 of their 20 fraction
    // bits.
    const int32_t longest = target ? target->GetMaxWordLength() : kMaxWordLength;
    return FXP(std::clamp(wordLength, 1, longest), std::clamp(integerWordLength, kMinIntegerWordLength, kMaxIntegerWordLength), isSigned);
}

static bool SameLengths(const FXP& a, const FXP& b)
{
    // The sign is left out because neither Tightened nor its callers change it.
    return a.WordLength() == b.WordLength() && a.IntegerWordLength() == b.IntegerWordLength();
}

bool TDFixedPointImp::SetRangeAndDelta(FXP min, FXP max, FXP positiveDelta, OrNull<const ICompilerTargetInfo*> target, bool tighten, bool exact,
                                       bool quantize)
{
    // A step of zero or less is refused before anything is changed.
    if (positiveDelta <= FXPZero)
        return false;
    // Makes the step fine enough for both ends. They are normalized first, since the step of a
    // number depends on the format it is held in and not only on its value. Zero is skipped
    // because it needs no particular step.
    if (exact)
        for (const FXP& end : {min, max})
            if (end != FXPZero)
                positiveDelta = std::min(positiveDelta, end.Normalize().Delta());
    const FXPEncoding encoding = FXPEncodingForRange(min, max, positiveDelta);
    const FXP format(encoding.wordLength, encoding.integerWordLength, encoding.isSigned);
    const FXP tightened = Tightened(target, encoding.wordLength, encoding.integerWordLength, encoding.isSigned);
    // If the limits changed the format, the requested range and step are dropped and the full
    // range of the limited format is used. That still counts as success.
    if (tighten && !SameLengths(format, tightened)) {
        SetFormat(tightened);
        return true;
    }
    SetFormat(format);
    // The ends are rounded outward, so that the range still covers what was asked for: with a
    // lowest bit of 0.25, -1.1 to 1.1 becomes -1.25 to 1.25. The step is then that of the format.
    if (quantize)
        SetRange(FXPQuantize(encoding.min, format.LsbExponent(), kRoundTowardNegInf),
                 FXPQuantize(encoding.max, format.LsbExponent(), kRoundTowardPosInf), format.Delta());
    else
        SetRange(encoding.min, encoding.max, encoding.delta);
    return true;
}

// Makes the type of a constant: the range holds just that one value, and a value too long for the
// target is first rounded and saturated to the limited format.
void TDFixedPointImp::SetNumericAttributesFromFXP(OrNull<const ICompilerTargetInfo*> target, const FXP& value)
{
    const FXP format = Tightened(target, value.WordLength(), value.IntegerWordLength(), value.IsSigned());
    const FXP constant = SameLengths(format, value) ? value
                                                    : FXP::ConvertFormat(value, format.WordLength(), format.IntegerWordLength(),
                                                                         format.IsSigned(), kSaturate, kRoundHalfEven);
    // Only the choice of overflow status survives. This also clears the sign, which SetFormat sets
    // again, so the order of these calls matters.
    SetFlags(kCurrentForm | (m_flags & kOverflowStatus));
    SetFormat(format);
    SetRange(constant, constant, format.Delta());
}

// Returns the value of a datum of any numeric type; for a complex number that of its real part.
static FXP ValueOf(const TDNumericImp& td, const void* datum)
{
    if (td.IsFixedPoint())
        return static_cast<const TDFixedPointImp&>(td).Value(datum);
    // Goes through a double, so digits of an extended number beyond that precision are lost.
    if (td.IsFloat()) {
        double value;
        ConvertNum(td.GetTypeCode(), datum, fD, &value);
        return FXP::InitFromFloat64(value);
    }
    // The 64 bits carry no sign of their own, so it is passed separately: all ones mean -1 for a
    // signed source and 2^64 - 1 for an unsigned one.
    uint64_t bits;
    ConvertNum(td.GetTypeCode(), datum, uQ, &bits);
    return FXP::InitFromBits(bits, 64, 64, td.IsSigned());
}

bool TDFixedPointImp::SetNumericAttributesFromData(OrNull<const ICompilerTargetInfo*> target, const TDImp* sourceTD, const void* datum)
{
    if (!sourceTD->IsNumeric())
        return false;
    // ValueOf returns integers in a 64-bit format; normalizing lets the new type follow the value
    // instead of that format.
    SetNumericAttributesFromFXP(target, ValueOf(static_cast<const TDNumericImp&>(*sourceTD), datum).Normalize());
    return true;
}

void TDFixedPointImp::CopyEncoding(const TDFixedPointImp& source)
{
    m_wl = source.m_wl;
    m_iwl = source.m_iwl;
    // The lengths are assigned directly, so this call and the next are also what clears the hash
    // for them.
    SetFlags(source.m_flags);
    SetRange(source.m_min, source.m_max, source.m_delta);
}

bool TDFixedPointImp::CopyAttributes(const TDImp* source, uint32_t what)
{
    const bool copiesEncoding = what & 4 && source->IsFixedPoint();
    if (copiesEncoding) {
        CopyEncoding(static_cast<const TDFixedPointImp&>(*source));
    } else if (what & 4 && source->IsNumeric()) {
        // Another kind of number only suggests a format. A floating-point type has no fixed binary
        // point, so half of the word is used for the integer part: Float32 gives 32 bits with 16
        // integer bits.
        const auto& number = static_cast<const TDNumericImp&>(*source);
        const int32_t wordLength = std::min<uint32_t>(number.RealPartWordLength(), kMaxWordLength);
        SetFormat(FXP(wordLength, number.IsFloat() ? wordLength / 2 : number.IntegerWordLength(), number.IsSigned()));
    }
    // The base method has to stay on the left of ||, or it would be skipped after the encoding was
    // copied. A format derived from another kind of number does not make the result true by
    // itself.
    return TDNumericImp::CopyAttributes(source, what) || copiesEncoding;
}

// Identity

uint32_t TDFixedPointImp::ComputeHashValue() const
{
    // Uses the same flag mask as IsSameAs, so that flags outside kIdentity cannot give two equal
    // types different hashes.
    uint32_t hash = TDNumericImp::ComputeHashValue() + (m_flags & kIdentity) + m_wl + m_iwl;
    for (const FXP& value : {m_min, m_max, m_delta})
        hash += uint32_t(value.Bits() >> 32) + uint32_t(value.Bits());
    return hash;
}

bool TDFixedPointImp::IsSameAs(const TDImp& other) const
{
    // The cast below relies on the base method having refused other kinds of types.
    if (!TDNumericImp::IsSameAs(other))
        return false;
    const auto& same = static_cast<const TDFixedPointImp&>(other);
    return (m_flags & kIdentity) == (same.m_flags & kIdentity) && HasEncodingOf(same);
}

bool TDFixedPointImp::HasEncodingOf(const TDFixedPointImp& other) const
{
    // Overflow status is not compared here; CmpTD checks it separately.
    return m_wl == other.m_wl && m_iwl == other.m_iwl && IsSigned() == other.IsSigned() && m_min == other.m_min && m_max == other.m_max &&
           m_delta == other.m_delta;
}

void TDFixedPointImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDNumericImp::MemberCloneOrCheckOut(instance);
    // The instance does not have this type's encoding by itself: the constructor gives it the one
    // from the settings.
    if (instance)
        static_cast<TDFixedPointImp&>(*instance).CopyEncoding(*this);
}

void TDFixedPointImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDNumericImp::MemberCheckIn(instance);
    if (instance)
        static_cast<TDFixedPointImp&>(*instance).CopyEncoding(*this);
}

// Saving

MgErr TDFixedPointImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    // Must match what FlattenTDPartsForSaving writes: 2 + 2 + 4 = 8 bytes for flags and lengths,
    // and three values of 2 + 2 + 4 + 8 = 16 bytes, 56 in all.
    if (writer->GetVersion() > kLastVersionAsDouble)
        *size += 56;
    return TDNumericImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDFixedPointImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    if (writer->GetVersion() <= kLastVersionAsDouble)
        return kNoErr;
    // Data for such a version have no status byte, so the saved type must not announce one.
    writer->WriteU16(writer->GetVersion() > kLastVersionWithoutOverflowStatus ? m_flags : m_flags & ~kOverflowStatus);
    writer->WriteU16(m_wl);
    writer->WriteI32(m_iwl);
    // Each value is saved with its own format, because normalizing may have given it one that
    // differs from the type's.
    for (const FXP& value : {m_min, m_max, m_delta}) {
        writer->WriteU16(value.IsSigned());
        writer->WriteU16(value.WordLength());
        writer->WriteI32(value.IntegerWordLength());
        writer->WriteU64(value.Bits());
    }
    return writer->GetError();
}

// Reads the position of the binary point. Returns 0 and sets kCorruptErr if it is outside the limits of all formats.
static int32_t ReadIntegerWordLength(TDDataReader* reader)
{
    const int32_t integerWordLength = reader->ReadI32();
    if (kFXPMetaMinIWL <= integerWordLength && integerWordLength <= kFXPMetaMaxIWL)
        return integerWordLength;
    reader->SetError(kCorruptErr);
    return 0;
}

static FXP ReadValue(TDDataReader* reader)
{
    const bool isSigned = reader->ReadU16();
    const int32_t wordLength = reader->ReadU16();
    if (wordLength < 1 || wordLength > kMaxWordLength)
        reader->SetError(kCorruptErr);
    const int32_t integerWordLength = ReadIntegerWordLength(reader);
    // After an error the bits are not read and zero stands in; the error stays in the reader for
    // ConstructTD to return.
    return reader->GetError() ? FXPZero : FXP::InitFromBits(reader->ReadU64(), wordLength, integerWordLength, isSigned);
}

MgErr TDFixedPointImp::ConstructTD(TDDataReader* reader)
{
    uint16_t flags, wordLength;
    reader->ReadNumbers(flags, wordLength);
    const int32_t integerWordLength = ReadIntegerWordLength(reader);
    if (reader->GetError())
        return reader->GetError();
    // The form bits from the file are replaced by those of the current form, which is how the type
    // is saved again. ReadRange therefore gets the old bits from the local flags, and it needs the
    // format to be set already.
    SetFlags((flags & ~(kFormVersion | kRangeForm | kContainer)) | kCurrentForm);
    SetFormat(FXP(wordLength, integerWordLength, flags & kSigned));
    ReadRange(reader, flags & kFormVersion, flags & kRangeForm);
    return reader->GetError();
}

void TDFixedPointImp::ReadRange(TDDataReader* reader, int32_t formVersion, int32_t rangeFlag)
{
    // Starting from the full range of the format means that a range form not handled below keeps
    // that range.
    FXP values[] = {m_min, m_max, m_delta};
    if (rangeFlag == kRangeAsDoubles) {
        for (FXP& value : values)
            value = FXP::InitFromFloat64(reader->ReadF64());
    } else if (rangeFlag == kRangeAsFixedPoint && (formVersion != 0 || m_wl > kMaxWordLength)) {
        for (FXP& value : values)
            value = ReadValue(reader);
    } else if (rangeFlag == kRangeAsFixedPoint) {
        // Here the values are bare words in the format of the type. The step is read as unsigned:
        // in a signed format of 1 bit, its only bit would otherwise mean -1 instead of 1.
        for (FXP& value : values)
            value = FXP::InitFromBits(reader->ReadU64(), m_wl, m_iwl, IsSigned() && &value != &values[2]);
    }
    if (m_wl <= kMaxWordLength) {  // the limits of 64-bit numbers lie outside the range when saved as doubles
        // For example, 2^63 - 1 turns into 2^63 when saved as a double, and the comparison with
        // m_max brings it back.
        values[0] = std::max(values[0], m_min);
        values[1] = std::min(values[1], m_max);
    }
    SetRange(values[0], values[1], values[2]);
}

// Data

static uint64_t Load(const void* datum)
{
    uint64_t raw;
    // Copying bytes works at any alignment, which a cast to a 64-bit pointer would not.
    memcpy(&raw, datum, sizeof raw);
    return raw;
}

static void Store(uint64_t raw, void* datum) { memcpy(datum, &raw, sizeof raw); }

FXP TDFixedPointImp::Value(const void* datum) const
{
    // Bits above the word length are first refilled from the sign, or cleared, so leftovers in
    // memory don't change the value.
    return FXP::InitFromBits(Format().Extend(Load(datum)), m_wl, m_iwl, IsSigned());
}

namespace {
// A type's range, stored in the format of its data. Keep() limits a value to it.
class RawRange {
public:
    // The ends are rounded inward, unlike in SetRangeAndDelta, because no word outside the range
    // may pass: with a lowest bit of 0.25, a maximum of 1.1 becomes 1.0, not 1.25.
    explicit RawRange(const TDFixedPointImp& td)
        : m_format(td.Format()), m_min(Word(td.RangeMin(), kRoundTowardPosInf)), m_max(Word(td.RangeMax(), kRoundTowardNegInf))
    {
    }
    uint64_t Keep(uint64_t raw) const
    {
        raw = m_format.Extend(raw);
        // Compared as unsigned, -1 would be larger than any positive maximum. In a signed 8-bit
        // integer format with a range of -10 to 10, the word 0x80 is -128 and becomes -10.
        if (m_format.IsSigned())
            return std::max(std::min(int64_t(raw), int64_t(m_max)), int64_t(m_min));
        return std::max(std::min(raw, m_max), m_min);
    }

    // KeepShort computes with int32_t, which can't hold all unsigned 32-bit words, so unsigned
    // formats take the general way.
    bool HasShortWords() const { return m_format.IsSigned() && m_format.WordLength() <= 32; }
    void KeepShort(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const;

private:
    uint64_t Word(const FXP& end, QuantizationMode inwards) const
    {
        return FXP::ConvertFormat(end, m_format.WordLength(), m_format.IntegerWordLength(), m_format.IsSigned(), kSaturate, inwards).Bits();
    }

    // Has to be declared before the limits: members are initialized in this order, and Word() uses
    // the format to compute them.
    FXP m_format;
    uint64_t m_min, m_max;
};

// Stores 64-bit words of which only the low 32 bits of the input are needed.
template <class Keep> void StoreShort(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count, Keep keep)
{
    // The conversion is a parameter of the lambda, so each byte order gets its own loop without a
    // test per word.
    const auto store = [&](uint32_t offset, auto inOrder) {
        for (; count > 0; count--, flat += sizeof(uint64_t), data += sizeof(uint64_t)) {
            uint32_t low;
            memcpy(&low, flat + offset, sizeof low);
            // Widening through int64_t copies the sign into the upper half, so -1 is stored as 64
            // ones.
            Store(uint64_t(int64_t(keep(inOrder(low)))), data);
        }
    };
    if (order->IsSwapping())
        store(0, [](uint32_t low) { return __builtin_bswap32(low); });
    else
        store(4, [](uint32_t low) { return low; });
}

// Like Keep, but for many words of up to 32 bits. Most formats are that short, and most types have the full range of their
// format. On this processor it takes a small part of the time.
void RawRange::KeepShort(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const
{
    // For 8 bits, sign is 0x80 and used is 0xFF: 0xFF ^ 0x80 is 0x7F, minus 0x80 is -1, while 0x7F
    // comes out unchanged. The lower limit of 1 prevents a shift by a negative count.
    const uint32_t sign = 1u << (std::max(m_format.WordLength(), 1) - 1), used = sign | (sign - 1);
    const auto extend = [=](uint32_t low) { return int32_t(((low & used) ^ sign) - sign); };
    const int32_t min = int32_t(m_min), max = int32_t(m_max);
    // With the full range, -128 to 127 for 8 bits, extending the sign can't give a value outside,
    // so the comparisons are left out. The unsigned arithmetic also holds for 32 bits, where
    // negating an int32_t would overflow.
    if (uint32_t(min) == 0 - sign && uint32_t(max) == sign - 1)
        StoreShort(order, flat, data, count, extend);
    else
        StoreShort(order, flat, data, count, [=](uint32_t low) { return std::max(std::min(extend(low), max), min); });
}
}  // namespace

void TDFixedPointImp::StoreValue(const FXP& value, bool overflowed, void* destination, ConvertFlags flags) const
{
    bool cut = false;
    Store(FXP::ConvertFormat(value, m_wl, m_iwl, IsSigned(), kSaturate, kRoundHalfEven, &m_min, &m_max, &cut).Bits(), destination);
    // An overflow that the source already had is passed on in any case; kFXPNoOverflowStatus only
    // keeps a cut made here from being recorded. The test avoids the report that SetOverflowStatus
    // makes for types without status.
    if (IncludesOverflowStatus())
        SetOverflowStatus(destination, overflowed || (cut && !(flags & kFXPNoOverflowStatus)));
}

bool TDFixedPointImp::GetOverflowStatus(const void* datum) const
{
    if (!IncludesOverflowStatus())
        return false;
    const uint8_t status = static_cast<const uint8_t*>(datum)[kStatusOffset];
    // Other bits are only reported; bit 0 alone gives the result, so 3 still reads as overflowed.
    if (status > 1)
        DBG_REPORT(kDWarnInternal, "Reserved status bits set: " << status);
    return status & 1;
}

void TDFixedPointImp::SetOverflowStatus(void* datum, bool overflowed) const
{
    // Without status the datum ends at this offset, and writing there would change whatever
    // follows it.
    if (IncludesOverflowStatus())
        static_cast<uint8_t*>(datum)[kStatusOffset] = overflowed;
    else
        DBG_REPORT(kDWarnInternal, "Getting pointer to non-existent status");
}

int32_t TDFixedPointImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    // With status, 8 + 1 = 9 bytes are rounded up for alignment, so a datum in memory can be
    // larger than its flat form.
    return IncludesOverflowStatus() ? AlignDatumCore(kStatusOffset + 1, target) : kStatusOffset;
}

MgErr TDFixedPointImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    const MgErr err = TDNumericImp::InflateDefData(datum, keep, clear);
    // The default from the base class may lie outside the range: with a range of 5 to 10, a value
    // of 0 becomes 5.
    if (!err)
        Store(RawRange(*this).Keep(Load(datum)), datum);
    return err;
}

MgErr TDFixedPointImp::ResetToDefaultData(void* datum) const { return InflateDefData(datum, kForNewDatum, kClearsFirst); }

MgErr TDFixedPointImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    MoveBlock(source, destination, DataSizeCore(nullptr));
    return kNoErr;
}

// Returns the size of a flattened datum for a version. Old versions save no status byte; a type that was saved for them has none
// either, so its data are read correctly.
uint32_t TDFixedPointImp::FlatDatumSize(const Endianizer*, uint32_t versionOrNewest) const
{
    // The condition counts as 0 or 1, which gives 8 or 9 bytes. A value saved as a double also
    // takes 8.
    return kStatusOffset + (IncludesOverflowStatus() && versionOrNewest > kLastVersionWithoutOverflowStatus);
}

void TDFixedPointImp::ReadFlat(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const
{
    const int32_t size = DataSizeCore(nullptr);
    // The newest size is right for old data too: ReadRun converts them itself if the type has
    // status, and without status the size is 8 in each version.
    const uint32_t flatSize = FlatDatumSize(order, kNewestVersion);
    const RawRange range(*this);
    // KeepShort advances by 8 bytes on both sides, which is wrong as soon as there is a status
    // byte.
    if (range.HasShortWords() && !IncludesOverflowStatus())
        return range.KeepShort(order, flat, data, count);
    for (; count > 0; count--, flat += flatSize, data += size) {
        Store(range.Keep(order->Read<uint64_t>(flat)), data);
        if (IncludesOverflowStatus())
            data[kStatusOffset] = flat[kStatusOffset] & 1;
    }
}

// Programs may write data for an old version and read them into the current type, so old forms are converted here. A type that
// was saved for an old version matches its data already.
void TDFixedPointImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    const bool areDoubles = reader->GetVersion() <= kLastVersionAsDouble;
    // The base method can read the run if its layout is that of the current type: raw words, with
    // a status byte exactly when the type has one.
    if (!areDoubles && (!IncludesOverflowStatus() || reader->GetVersion() > kLastVersionWithoutOverflowStatus))
        return TDNumericImp::ReadRun(reader, data, count);
    const int32_t size = DataSizeCore(nullptr);
    auto* datum = static_cast<uint8_t*>(data);
    for (int32_t i = 0; i < count && !reader->GetError(); i++) {
        const uint64_t word = reader->ReadU64();
        // Without data the words are still read, so that the stream ends up behind the run.
        if (!data)
            continue;
        // The word holds either the bits of a double or a raw value in this format. Old data say
        // nothing about overflow, so the status is cleared and limiting the value to the range
        // does not set it.
        StoreValue(areDoubles ? FXP::InitFromFloat64(std::bit_cast<double>(word)) : Value(&word), false, datum, kFXPNoOverflowStatus);
        datum += size;
    }
    // After a failed read the whole run is cleared, including the data already converted, so the
    // caller gets no partly filled run.
    if (data && reader->GetError())
        ClearMem(data, count * size);
}

void TDFixedPointImp::WriteFlat(const Endianizer* order, uint32_t version, const uint8_t* data, uint8_t* flat, int32_t count) const
{
    const int32_t size = DataSizeCore(nullptr);
    const uint32_t flatSize = FlatDatumSize(order, version);
    for (; count > 0; count--, flat += flatSize, data += size) {
        if (version > kLastVersionAsDouble)
            order->Write(Load(data), flat);
        else
            order->Write(Value(data).ToFloat64(), flat);
        // True only when both the type and the version have the status byte; for other data this
        // position belongs to the next datum.
        if (flatSize > kStatusOffset)
            flat[kStatusOffset] = GetOverflowStatus(data);
    }
}

// Conversion

// Returns the number of items of an enum; 0 if the type accepts any number.
static uint32_t ItemsOf(const TDNumericImp& td)
{
    // The cast holds only for basic numeric types; ConvertToNumeric has refused the others before
    // it asks.
    return td.HasEnum() ? uint32_t(static_cast<const TDBasicNumericImp&>(td).GetEnum()->GetNumStrings()) : 0;
}

bool TDFixedPointImp::ConvertToNumeric(const void* source, const TDNumericImp* destinationTD, void* destination,
                                       ConvertFlags flags) const
{
    // The destination does the work here, because it knows its own range and takes over the
    // overflow status.
    if (destinationTD->IsFixedPoint())
        return destinationTD->ConvertFromNumeric(this, source, destination, flags);
    if (!destinationTD->IsBasicNumeric())
        return false;
    const FXP value = Value(source);
    if (destinationTD->IsFloat()) {
        // A double has 53 significant bits, so longer words are rounded on the way, even for an
        // extended destination.
        const double real = value.ToFloat64();
        ConvertNum(fD, &real, destinationTD->GetTypeCode(), destination);
    } else {
        const int32_t wordLength = destinationTD->WordLength();
        // Passing the word length twice leaves no fraction bits. Halves go to the even neighbour,
        // 2.5 to 2 and 3.5 to 4, and 300 becomes 255 for UInt8.
        uint64_t bits = FXP::ConvertFormat(value, wordLength, wordLength, destinationTD->IsSigned(), kSaturate, kRoundHalfEven).Bits();
        // An enum with 3 items turns 7 into 2, its last item. With no items counted, the number is
        // not limited.
        if (const uint32_t items = ItemsOf(*destinationTD))
            bits = std::min<uint64_t>(bits, items - 1);
        ConvertNum(uQ, &bits, destinationTD->GetTypeCode(), destination);
    }
    return true;
}

bool TDFixedPointImp::ConvertFromNumeric(const TDNumericImp* sourceTD, const void* source, void* destination,
                                         ConvertFlags flags) const
{
    // Only fixed-point sources can carry an overflow status; other numbers start without one.
    const bool overflowed = sourceTD->IsFixedPoint() && static_cast<const TDFixedPointImp*>(sourceTD)->GetOverflowStatus(source);
    StoreValue(ValueOf(*sourceTD, source), overflowed, destination, flags);
    return true;
}

MgErr TDFixedPointImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                           ConvertFlags flags) const
{
    if (ConvertDatum(destinationTD, source, destination, flags))
        return kNoErr;
    DBG_REPORT(kDWarn, "CopyDataConvert (from FXPDT) tcDst=" << DbgFmtHex(destinationTD->GetTypeCode(), "0x%04x")
                                                             << ", tcSrc=" << DbgFmtHex(GetTypeCode(), "0x%04x"));
    return kArgErr;
}

// Comparison

uint32_t TDFixedPointImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    // Real numbers without units differ only by a conversion; complex numbers, numbers with units
    // and other types count as different types.
    if (!other->IsFixedPoint())
        return other->IsNumeric() && !other->IsComplex() && !other->HasUnits() ? kDiffConvert : kDiffType;
    if (flags & kCmpAnyFixedPoint)
        return 0;
    const auto& fixed = static_cast<const TDFixedPointImp&>(*other);
    // kCmpConvertible asks only whether this type can hold the values of the other one; otherwise
    // both encodings must be equal. In either case they must agree on having overflow status.
    const bool fits = flags & kCmpConvertible ? HoldsAllOf(fixed) : HasEncodingOf(fixed);
    return fits && IncludesOverflowStatus() == fixed.IncludesOverflowStatus() ? 0u : kDiffConvert;
}

bool TDFixedPointImp::HoldsAllOf(const TDFixedPointImp& other) const
{
    // The lowest bits must have the same weight, so that no value needs rounding. A 16-bit format
    // with 8 integer bits can hold one of 12 bits with 4, as both have 8 fraction bits.
    return MinBitPos() == other.MinBitPos() && m_iwl >= other.m_iwl && m_min <= other.m_min && m_max >= other.m_max;
}

int32_t TDFixedPointImp::CompareForSorting(const TDImp* other) const
{
    const auto& fixed = static_cast<const TDFixedPointImp&>(*other);
    // The first difference that isn't zero decides, so the flags matter only between types with
    // equal lengths and ranges. The caller must pass a fixed-point type, as the cast is not
    // checked.
    const int32_t differences[] = {m_wl - fixed.m_wl,
                                   m_iwl - fixed.m_iwl,
                                   FXP::Compare(m_min, fixed.m_min),
                                   FXP::Compare(m_max, fixed.m_max),
                                   FXP::Compare(m_delta, fixed.m_delta),
                                   m_flags - fixed.m_flags};
    for (const int32_t difference : differences)
        if (difference)
            return difference;
    return 0;
}

int32_t TDFixedPointImp::CompareData(const void* a, const void* b) const
{
    // Status goes before value: a datum without overflow sorts before one with overflow, however
    // large it is.
    if (const int32_t order = GetOverflowStatus(a) - GetOverflowStatus(b))
        return order;
    return FXP::Compare(Value(a), Value(b));
}

int32_t TDFixedPointImp::MSDecimalDigitPos(OrNull<const void*> datum) const { return datum ? FirstDigitPos(Value(datum).ToFloat64()) : 0; }
