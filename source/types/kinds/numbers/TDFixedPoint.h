// Binary fixed-point numbers. A datum is a 64-bit word in the format of its type. If the type includes the overflow
// status, a byte follows that says whether the value was limited to the type's range.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/numbers/TDNumeric.h"

// The values that tell SetEncoding to compute a length.
constexpr int32_t kFXPInvalidPartLength = -32768;  // for the integer word length
constexpr int32_t kFXPInvalidWordLength = 65535;   // for the word length
// The integer word lengths that a type may have.
constexpr int32_t kMinIntegerWordLength = -2048, kMaxIntegerWordLength = 2047;

// The encoding of new types. Start-up sets it before the first type is made.
struct FixedPointConfigSettings {
    int32_t wordLength = 1;
    int32_t integerWordLength = 0;
    int32_t isSigned = 0;
};
inline constinit FixedPointConfigSettings gFixedPointConfigSettings;
inline void SetFixedPointConfigSettings(const FixedPointConfigSettings& settings) { gFixedPointConfigSettings = settings; }

class TDFixedPointImp final : public TDNumericImp {
public:
    // Uses the default encoding.
    explicit TDFixedPointImp(const TDNameImpPtr& nameOrNone = gNullNameImpPtr, const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr);

    uint32_t ComputeHashValue() const override;
    TDTypeCode GetTypeCode() const override { return kTCFixedPoint; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    TDImpPtr NewInstance() const override { return new TDFixedPointImp; }
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;

    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override { return 8; }
    int32_t DefinedType(Bool32 fallback) const override;
    // The default value is 0, or the value nearest to 0 if that is out of range.
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;

    bool IsInteger() const override { return m_iwl >= m_wl; }
    bool IsFixedPoint() const override { return true; }
    bool IsFractional() const override { return m_iwl < m_wl; }
    bool IsSigned() const override { return m_flags & kSigned; }
    uint32_t WordLength() const override { return m_wl; }
    int16_t IntegerWordLength() const override { return m_iwl; }
    FXP RangeMin() const override { return m_min; }  // the declared range; the format may hold more
    FXP RangeMax() const override { return m_max; }
    FXP Delta() const override { return m_delta; }
    int16_t MinBitPos() const override { return m_iwl - m_wl; }
    int16_t MaxBitPos() const override { return m_iwl - 1; }
    bool CopyAttributes(const TDImp* source, uint32_t what) override;
    bool SetNumericAttributesFromData(OrNull<const ICompilerTargetInfo*> target, const TDImp* sourceTD, const void* datum) override;
    void SetNumericAttributesFromFXP(OrNull<const ICompilerTargetInfo*> target, const FXP& value);
    // Rounds to the nearest value, ties to even, and limits the result to the destination's range.
    bool ConvertToNumeric(const void* source, const TDNumericImp* destinationTD, void* destination,
                          ConvertFlags flags) const override;
    bool ConvertFromNumeric(const TDNumericImp* sourceTD, const void* source, void* destination, ConvertFlags flags) const override;
    // All values without overflow come before those with overflow.
    int32_t CompareData(const void* a, const void* b) const override;
    int32_t MSDecimalDigitPos(OrNull<const void*> datum) const override;
    int32_t DecimalDigitsForAutoPrecision() const override;

    FXP Format() const { return FXP(m_wl, m_iwl, IsSigned()); }  // the value 0 in the format of the data
    FXP Value(const void* datum) const;

    // Sets the format, and the range to all values that it can hold. `fractionBits` is used only if one of the
    // lengths is kFXPInvalidWordLength or kFXPInvalidPartLength.
    void SetEncoding(bool isSigned, int32_t wordLength, int32_t integerWordLength, int32_t fractionBits);
    // Chooses the smallest format for the range. Returns false and changes nothing unless `positiveDelta` is above 0.
    // `tighten` keeps the format within the lengths that the target supports, even if the range no longer fits.
    // `exact` makes both ends multiples of the delta. `quantize` rounds the ends to values of the format and makes
    // the delta its step.
    bool SetRangeAndDelta(FXP min, FXP max, FXP positiveDelta, OrNull<const ICompilerTargetInfo*> target, bool tighten, bool exact, bool quantize);
    // Keeps the range within the format: the highest 64-bit number lies outside when it is a double.
    void SetEncodingFromDoubles(int32_t wordLength, int32_t integerWordLength, double min, double max, double step);

    bool IncludesOverflowStatus() const { return m_flags & kOverflowStatus; }
    void SetIncludeOverflowStatus(bool include) { SetField(kOverflowStatus, include ? kOverflowStatus : 0); }
    bool GetOverflowStatus(const void* datum) const;  // returns false if the type has no overflow status
    void SetOverflowStatus(void* datum, bool overflowed) const;

    // The flag word. In memory the form version and the range form are always 1 and the container has 64 bits. Older
    // descriptors are converted when they are read.
    uint16_t GetFlags() const { return m_flags; }
    int32_t GetFormVersion() const { return m_flags & kFormVersion; }
    int32_t GetReservedBit() const { return (m_flags & kReserved) != 0; }
    int32_t GetContainerWidth() const { return 1 << (((m_flags & kContainer) >> 8) + 3); }
    void SetFlags(int32_t flags);
    void SetFormVersion(int32_t formVersion) { SetField(kFormVersion, formVersion); }  // 1; 0 in older files
    // `bits` is a power of 2, at least 8.
    void SetContainerWidth(int32_t bits) { SetField(kContainer, (std::countr_zero(uint32_t(bits)) - 3) << 8); }
    // `rangeForm` says how files store the range: 0 as doubles, 1 as fixed-point numbers.
    void SetRangeForm(int32_t rangeForm) { SetField(kRangeForm, rangeForm << 4); }

private:
    enum : uint16_t {
        kFormVersion = 0x000F,
        kRangeForm = 0x0030,
        kSigned = 0x0040,
        kReserved = 0x0080,
        kContainer = 0x0700,  // log2 of the container's width, minus 3
        kOverflowStatus = 0x0800,
        kIdentity = kFormVersion | kRangeForm | kSigned | kReserved | kContainer | kOverflowStatus,
        kRangeAsDoubles = 0x0000,  // values of kRangeForm
        kRangeAsFixedPoint = 0x0010,
        kContainer64 = 0x0300,
        kCurrentForm = 1 | kRangeAsFixedPoint | kContainer64,
    };

    void SetField(uint16_t mask, int32_t flags) { SetFlags((m_flags & ~mask) | (flags & mask)); }
    void SetFormat(const FXP& format);
    void CopyEncoding(const TDFixedPointImp& source);
    bool HasEncodingOf(const TDFixedPointImp& other) const;
    bool HoldsAllOf(const TDFixedPointImp& other) const;
    void SetRange(const FXP& min, const FXP& max, const FXP& step);
    // `rangeFlag` is kRangeAsDoubles or kRangeAsFixedPoint.
    void ReadRange(TDDataReader* reader, int32_t formVersion, int32_t rangeFlag);
    // Reading limits the data to the declared range.
    uint32_t FlatDatumSize(const Endianizer* order, uint32_t versionOrNewest) const override;
    void ReadFlat(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const override;
    void WriteFlat(const Endianizer* order, uint32_t version, const uint8_t* data, uint8_t* flat, int32_t count) const override;
    void StoreValue(const FXP& value, bool overflowed, void* destination, ConvertFlags flags) const;

    uint16_t m_flags = kCurrentForm;
    uint16_t m_wl = 1;
    int32_t m_iwl = 0;
    // Stored with the fewest possible words, so that equal types compare equal however they were made.
    FXP m_min = FXPZero;
    FXP m_max = FXPZero;
    FXP m_delta = FXPZero;
};

// A null reference returns 0 or false, and its setters do nothing.
class TDWFixedPoint : public TDWOfKind<TDWNumeric, &TDImp::IsFixedPoint> {
public:
    using TDWOfKind::TDWOfKind;
    TDWFixedPoint() : TDWOfKind(TDImpPtr(new TDFixedPointImp)) {}  // uses the default encoding
    explicit TDWFixedPoint(const TDR& source) : TDWOfKind(source.CloneOrCheckOut()) {}  // makes a writable copy
    TDFixedPointImp* Imp() const { return static_cast<TDFixedPointImp*>(m_td.Get()); }

    void SetEncoding(bool isSigned, int32_t wordLength, int32_t integerWordLength, int32_t fractionBits)
    {
        if (m_td)
            Imp()->SetEncoding(isSigned, wordLength, integerWordLength, fractionBits);
    }
    bool SetRangeAndDelta(const FXP& min, const FXP& max, const FXP& positiveDelta, OrNull<const ICompilerTargetInfo*> target, bool tighten = false,
                          bool exact = false, bool quantize = false)
    {
        return m_td && Imp()->SetRangeAndDelta(min, max, positiveDelta, target, tighten, exact, quantize);
    }
    void SetEncodingFromDoubles(int32_t wordLength, int32_t integerWordLength, double min, double max, double step)
    {
        if (m_td)
            Imp()->SetEncodingFromDoubles(wordLength, integerWordLength, min, max, step);
    }

#define TD_SETTER(Name)               \
    void Name(int32_t value)          \
    {                                 \
        if (m_td)                     \
            Imp()->Name(value);       \
    }
    TD_SETTER(SetIncludeOverflowStatus)  // 0 or 1
    TD_SETTER(SetFlags)
    TD_SETTER(SetFormVersion)  // 1; 0 in older files
    TD_SETTER(SetContainerWidth)
    TD_SETTER(SetRangeForm)
#undef TD_SETTER
};

class TDRFixedPoint : public TDROfKind<TDRNumeric, &TDImp::IsFixedPoint> {
public:
    using TDROfKind::TDROfKind;
    TDRFixedPoint() : TDROfKind(TDWFixedPoint()) {}  // the shared type with the default encoding
    const TDFixedPointImp* Imp() const { return static_cast<const TDFixedPointImp*>(m_td.Get()); }

    int16_t FractionWordLength() const { return m_td ? -Imp()->MinBitPos() : 0; }
    // The range and step of the format; the declared range may be smaller.
    FXP EncodingMin() const { return m_td ? Imp()->Format().MinValue() : FXPZero; }
    FXP EncodingMax() const { return m_td ? Imp()->Format().MaxValue() : FXPZero; }
    FXP EncodingDelta() const { return m_td ? Imp()->Format().Delta() : FXPZero; }
    bool IncludesOverflowStatus() const { return m_td && Imp()->IncludesOverflowStatus(); }
    bool GetOverflowStatus(const void* datum) const { return m_td && Imp()->GetOverflowStatus(datum); }
    void SetOverflowStatus(void* datum, bool overflowed) const
    {
        if (m_td)
            Imp()->SetOverflowStatus(datum, overflowed);
    }
    uint16_t GetFlags() const { return m_td ? Imp()->GetFlags() : 0; }
    int32_t GetFormVersion() const { return m_td ? Imp()->GetFormVersion() : 0; }
    int32_t GetReservedBit() const { return m_td ? Imp()->GetReservedBit() : 0; }
    int32_t GetContainerWidth() const { return m_td ? Imp()->GetContainerWidth() : 0; }
};

// Uses the default encoding at the time of the first call.
const TDR& GetFixedPointTD();
using TDFixedPointFactory = TDFactoryOf<TDFixedPointImp>;
inline constinit TDFixedPointFactory gFixedPointFactory;
