// Integers, floating-point and complex numbers. Most of their operations are driven by the table of type codes in
// NumericSupport.h.
#pragma once
#include "text/numbers/NumericSupport.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/numbers/TDNumeric.h"

// X(kind, accessor of the shared plain descriptor), in the order of the type codes.
#define TD_BASIC_NUMERIC_KINDS(X) \
    X(Int8, GetiB)       \
    X(Int16, GetiW)      \
    X(Int32, GetiL)      \
    X(Int64, GetiQ)      \
    X(UInt8, GetuB)      \
    X(UInt16, GetuW)     \
    X(UInt32, GetuL)     \
    X(UInt64, GetuQ)     \
    X(Float32, GetfS)    \
    X(Float64, GetfD)    \
    X(FloatExt, GetfX)   \
    X(Complex64, GetcS)  \
    X(Complex128, GetcD) \
    X(ComplexExt, GetcX)

#define TD_DECLARE_ACCESSOR(Kind, Get) const TDR& Get();
TD_BASIC_NUMERIC_KINDS(TD_DECLARE_ACCESSOR)
#undef TD_DECLARE_ACCESSOR

// Say which types can have an enum or units. Setting them on other types returns no error and has no effect.
constexpr bool CanHaveEnum(TDTypeCode typeCode) { return kTCUInt8 <= typeCode && typeCode <= kTCUInt32; }
constexpr bool CanHaveUnits(TDTypeCode typeCode) { return kTCFloat32 <= typeCode && typeCode <= kTCComplexExt; }

class TDBasicNumericImp : public TDNumericImp {
public:
    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    bool HasEnum() const override { return m_enum.IsValid(); }
    bool HasUnits() const override { return m_units.IsValid(); }
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    void Accept(ITDVisitor* visitor) override;

    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t PlainSize() const override;
    // Between enums, values are matched by the texts of their items. Numbers converted to an enum are limited to its
    // items.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;

    bool IsBasicNumeric() const override { return true; }
    bool IsInteger() const override;
    bool IsFloat() const override;  // also true for complex numbers
    bool IsComplex() const override;

    MgErr SetUnits(const TDUnitsImpPtr& unitsOrNone) override;
    TDUnitsImpPtr GetUnits() const override { return m_units; }
    MgErr RemoveUnits() override { return SetUnits(nullptr); }
    const TDEnumImpPtr& GetEnum() const { return m_enum; }
    MgErr SetEnum(const TDEnumImpPtr& itemsOrNone);
    MgErr RemoveEnum() { return SetEnum(nullptr); }

    bool IsFractional() const override;
    bool IsSigned() const override;
    uint32_t WordLength() const override;
    uint32_t RealPartWordLength() const override;
    FXP RangeMin() const override;
    FXP RangeMax() const override;
    FXP Delta() const override;
    int16_t MaxBitPos() const override { return IsFloat() ? 0 : WordLength() - 1; }
    bool CopyAttributes(const TDImp* source, uint32_t what) override;
    bool ConvertToNumeric(const void* source, const TDNumericImp* destinationTD, void* destination,
                          ConvertFlags flags) const override;
    bool ConvertFromNumeric(const TDNumericImp* sourceTD, const void* source, void* destination, ConvertFlags flags) const override;
    int32_t CompareData(const void* a, const void* b) const override;
    int32_t MSDecimalDigitPos(OrNull<const void*> datum) const override;
    int32_t DecimalDigitsForAutoPrecision() const override;

    // 64-bit integers can be marked as wide enough for a pointer. Other integers never have the mark.
    bool IsIntPtrT() const { return CanBeIntPtrT() && m_numericFlags & kIntPtrT; }
    void SetIntPtrT() { SetNumericFlags(CanBeIntPtrT() ? m_numericFlags | kIntPtrT : m_numericFlags); }
    void ClearIntPtrT() { SetNumericFlags(CanBeIntPtrT() ? m_numericFlags & ~kIntPtrT : m_numericFlags); }

protected:
    using TDNumericImp::TDNumericImp;
    TDBasicNumericImp(TDDataReader* reader, int16_t typeCode);

private:
    bool HasLikeParts(const TDBasicNumericImp& copy) const;
    // Other flags are kept for the code that set them.
    static constexpr uint8_t kIntPtrT = 1;

    // An enum value beyond the last item is read as the last item.
    uint32_t FlatDatumSize(const Endianizer* order, uint32_t versionOrNewest) const override;
    void ReadFlat(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const override;
    void WriteFlat(const Endianizer* order, uint32_t version, const uint8_t* data, uint8_t* flat, int32_t count) const override;

    TDTypeCode Code() const { return PlainTypeCode(GetTypeCode()); }
    bool CanBeIntPtrT() const { return IsInteger() && WordLength() == 64; }
    // `flags` is 0 or kIntPtrT. Other bits that a file has are kept, but not used.
    void SetNumericFlags(uint8_t flags);
    uint32_t CompareUnits(const TDBasicNumericImp& other, CmpFlags flags) const;
    uint32_t CompareEnums(const TDBasicNumericImp& other, CmpFlags flags) const;
    uint32_t CompareRepresentation(const TDBasicNumericImp& other) const;
    uint64_t ValueForEnum(const TDBasicNumericImp& enumTD, const void* source) const;
    uint32_t TranslateItem(const TDBasicNumericImp& enumTD, uint32_t item) const;

    TDEnumImpPtr m_enum;
    TDUnitsImpPtr m_units;
    uint8_t m_numericFlags = 0;
};

template <int32_t kCode> class TDBasicNumericOf final : public TDBasicNumericImp {
public:
    explicit TDBasicNumericOf(const TDNameImpPtr& nameOrNone = gNullNameImpPtr, const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr)
        : TDBasicNumericImp(nameOrNone, typedefOrNone)
    {
    }
    TDBasicNumericOf(TDDataReader* reader, int16_t typeCode) : TDBasicNumericImp(reader, typeCode) {}

    TDTypeCode GetTypeCode() const override
    {
        return HasEnum() || HasUnits() ? TDTypeCode(kCode | kTCWithAttribute) : TDTypeCode(kCode);
    }
    // Without a target, as in nearly all calls, both results are constants.
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override
    {
        return target ? TDBasicNumericImp::DataSizeCore(target) : NumSize(kCode);
    }
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override
    {
        return target ? TDBasicNumericImp::GetAlignment(target) : NumSize(kCode < cS ? kCode : ComplexPartType(kCode));
    }
    TDImpPtr NewInstance() const override { return new TDBasicNumericOf; }
};

class TDRBasicNumeric : public TDROfKind<TDRNumeric, &TDImp::IsBasicNumeric> {
public:
    using TDROfKind::TDROfKind;
    const TDBasicNumericImp* Imp() const { return static_cast<const TDBasicNumericImp*>(m_td.Get()); }
    // Returns null if the number has no enum, and the empty enum if this reference is null.
    TDREnum GetEnum() const;
};

class TDWBasicNumeric : public TDWOfKind<TDWNumeric, &TDImp::IsBasicNumeric> {
public:
    using TDWOfKind::TDWOfKind;
    TDBasicNumericImp* Imp() const { return static_cast<TDBasicNumericImp*>(m_td.Get()); }
    MgErr SetEnum(const TDREnum& itemsOrNone) { return m_td ? Imp()->SetEnum(itemsOrNone.GetImpPtr()) : kFailureErr; }
    MgErr RemoveEnum() { return m_td ? Imp()->RemoveEnum() : kFailureErr; }
};

// References also build descriptors: TDWInt32("count") makes a writable descriptor, TDRInt32("count") a checked-in
// one. Without arguments, TDWInt32 makes a new descriptor without a label, TDRInt32 a null reference.
template <int32_t kCode> class TDWBasicNumericOf : public TDWOfKind<TDWBasicNumeric, &TDHasTypeCode<kCode>> {
    using Base = TDWOfKind<TDWBasicNumeric, &TDHasTypeCode<kCode>>;

public:
    using Base::Base;
    explicit TDWBasicNumericOf(OrNull<const char*> label = nullptr) : Base(TDLabelled(new TDBasicNumericOf<kCode>, label)) {}
    explicit TDWBasicNumericOf(const TDR& source) : Base(source.CloneOrCheckOut()) {}  // makes a writable copy
    TDWBasicNumericOf(const TDWEnum& itemsOrNone, OrNull<const char*> label) requires(CanHaveEnum(TDTypeCode(kCode))) : TDWBasicNumericOf(label)
    {
        this->Imp()->SetEnum(itemsOrNone.GetImpPtr());
    }
};

template <int32_t kCode> class TDRBasicNumericOf : public TDROfKind<TDRBasicNumeric, &TDHasTypeCode<kCode>> {
    using Base = TDROfKind<TDRBasicNumeric, &TDHasTypeCode<kCode>>;

public:
    using Base::Base;
    TDRBasicNumericOf() = default;
    explicit TDRBasicNumericOf(OrNull<const char*> label) : Base(TDWBasicNumericOf<kCode>(label)) {}
    TDRBasicNumericOf(const TDRTypedef& typedefOrNone, OrNull<const char*> label) : TDRBasicNumericOf(gNullEnumImpPtr, label, typedefOrNone) {}
    TDRBasicNumericOf(const TDREnum& itemsOrNone, OrNull<const char*> label,
                      const TDRTypedef& typedefOrNone = TDRTypedef()) requires(CanHaveEnum(TDTypeCode(kCode)))
        : TDRBasicNumericOf(itemsOrNone.GetImpPtr(), label, typedefOrNone)
    {
    }

private:
    TDRBasicNumericOf(const TDEnumImpPtr& itemsOrNone, OrNull<const char*> label, const TDRTypedef& typedefOrNone)
    {
        TDWBasicNumericOf<kCode> td(label);
        td.Imp()->SetEnum(itemsOrNone);
        td.SetTypedef(typedefOrNone);
        *this = TDRBasicNumericOf(td);
    }
};

// Declares TDInt8Imp, TDRInt8, TDWInt8, TDInt8Factory and gInt8Factory, and the same for the other kinds.
#define TD_DECLARE_KIND(Kind, Get)                                \
    using TD##Kind##Imp = TDBasicNumericOf<kTC##Kind>;            \
    class TDR##Kind : public TDRBasicNumericOf<kTC##Kind> {       \
    public:                                                       \
        using TDRBasicNumericOf::TDRBasicNumericOf;               \
    };                                                            \
    class TDW##Kind : public TDWBasicNumericOf<kTC##Kind> {       \
    public:                                                       \
        using TDWBasicNumericOf::TDWBasicNumericOf;               \
    };                                                            \
    using TD##Kind##Factory = TDFactoryOf<TD##Kind##Imp, Get>;    \
    inline constinit TD##Kind##Factory g##Kind##Factory;
TD_BASIC_NUMERIC_KINDS(TD_DECLARE_KIND)
#undef TD_DECLARE_KIND

TDRNumeric MakeNumRepTD();                        // the enum of numeric representations
const TDR& GetHideousJQEventTypeDeleteMeTDHack();  // the enum of event types that old programs use
