// The base class of all numeric types. TDBasicNumeric.h has the integers and floating-point types, TDFixedPoint.h the
// fixed-point types.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/descriptors/TDValueAttributes.h"
#include "types/fixedpoint/FXP.h"

class ICompilerTargetInfo;

class TDNumericImp : public TDImp {
public:
    bool IsNumeric() const override { return true; }

    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override { return true; }
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;  // after an error the rest of the data is 0
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;

    // Returns whether the destination type can hold every value of this type.
    bool ConversionIsLossless(const TDImp* destination) const override;

    // Types that can't have units report the call.
    virtual MgErr SetUnits(const TDUnitsImpPtr& unitsOrNone);
    virtual TDUnitsImpPtr GetUnits() const { return nullptr; }
    virtual MgErr RemoveUnits() { return kNoErr; }

    // All lengths are in bits. The length of a complex number includes both parts.
    virtual bool IsFractional() const = 0;  // true for real numbers with a fraction
    virtual bool IsSigned() const { return true; }
    virtual uint32_t WordLength() const = 0;
    virtual int16_t IntegerWordLength() const { return IsInteger() ? WordLength() : 0; }
    virtual uint32_t RealPartWordLength() const { return WordLength(); }
    virtual FXP RangeMin() const = 0;
    virtual FXP RangeMax() const = 0;
    virtual FXP Delta() const = 0;  // 0 for floating-point types
    double RangeMinF64() const { return RangeMin().ToFloat64(); }
    double RangeMaxF64() const { return RangeMax().ToFloat64(); }
    virtual int16_t MinBitPos() const { return 0; }
    virtual int16_t MaxBitPos() const = 0;
    void InitializeData(void* datum) const;  // sets the value to 0

    // Copies properties of another type. `what` is a sum of 1 for the label, the items of an enum and the units, 2
    // for the typedef, and 4 for the encoding of a fixed-point type. Properties that the source doesn't have are left
    // unchanged. Returns false if the source is not suitable.
    virtual bool CopyAttributes(const TDImp* source, uint32_t what);
    // Makes the type describe exactly this datum. Returns false unless this is a fixed-point type.
    virtual bool SetNumericAttributesFromData(OrNull<const ICompilerTargetInfo*> target, const TDImp* sourceTD, const void* datum) { return false; }

    // Convert a value to or from another numeric type. Return false if the other type must do the conversion.
    virtual bool ConvertToNumeric(const void* source, const TDNumericImp* destinationTD, void* destination,
                                  ConvertFlags flags) const = 0;
    virtual bool ConvertFromNumeric(const TDNumericImp* sourceTD, const void* source, void* destination,
                                    ConvertFlags flags) const = 0;

    virtual int32_t CompareData(const void* a, const void* b) const = 0;  // returns a negative number, 0 or a positive number
    // Returns the power of ten of the first digit of a value. Returns 0 if the value is 0 or `datum` is null.
    virtual int32_t MSDecimalDigitPos(OrNull<const void*> datum) const = 0;
    virtual int32_t DecimalDigitsForAutoPrecision() const = 0;
    // Stores the item of MakeNumRepTD's enum for this type in `datum`, which may be of any numeric type.
    void GetNumericRepresentation(const TDR& numberTD, void* datum) const;

protected:
    using TDImp::TDImp;
    // Converts with the function of whichever of the two types can do it. Returns false and does nothing if the other
    // type is not numeric.
    bool ConvertDatum(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const;
    static int32_t FirstDigitPos(double value);

    // Conversion of flattened data. Kinds override these. Reading always uses the format of the newest version.
    static constexpr uint32_t kNewestVersion = UINT32_MAX;
    virtual uint32_t FlatDatumSize(const Endianizer* order, uint32_t versionOrNewest) const = 0;
    virtual void ReadFlat(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const = 0;
    virtual void WriteFlat(const Endianizer* order, uint32_t version, const uint8_t* data, uint8_t* flat, int32_t count) const = 0;
};

// A null reference returns 0, and kFailureErr from functions that change something.
class TDRNumeric : public TDROfKind<TDR, &TDImp::IsNumeric> {
public:
    using TDROfKind::TDROfKind;
    const TDNumericImp* Imp() const { return static_cast<const TDNumericImp*>(m_td.Get()); }

    bool IsSigned() const { return m_td && Imp()->IsSigned(); }
    uint32_t WordLength() const { return m_td ? Imp()->WordLength() : 0; }
    int16_t IntegerWordLength() const { return m_td ? Imp()->IntegerWordLength() : 0; }
    FXP RangeMin() const { return m_td ? Imp()->RangeMin() : FXPZero; }
    FXP RangeMax() const { return m_td ? Imp()->RangeMax() : FXPZero; }
    FXP Delta() const { return m_td ? Imp()->Delta() : FXPZero; }
    // Returns null if the number has no units, and the dimensionless unit if this reference is null.
    TDRUnits GetUnits() const;

    // If `flags` has kFXPNoOverflowStatus, overflows of a fixed-point destination are not recorded.
    bool ConvertToNumeric(const void* source, const TDRNumeric& destinationTD, void* destination, ConvertFlags flags) const;
    bool ConvertFromNumeric(const TDRNumeric& sourceTD, const void* source, void* destination, ConvertFlags flags) const;
    int32_t CompareData(const void* a, const void* b) const { return m_td ? Imp()->CompareData(a, b) : 0; }
    int32_t MSDecimalDigitPos(OrNull<const void*> datum) const { return m_td ? Imp()->MSDecimalDigitPos(datum) : 0; }
    int32_t DecimalDigitsForAutoPrecision() const { return m_td ? Imp()->DecimalDigitsForAutoPrecision() : 0; }
    void GetNumericRepresentation(const TDR& numberTD, void* datum) const;
};

class TDWNumeric : public TDWOfKind<TDW, &TDImp::IsNumeric> {
public:
    using TDWOfKind::TDWOfKind;
    TDNumericImp* Imp() const { return static_cast<TDNumericImp*>(m_td.Get()); }

    bool IsSigned() const { return m_td && Imp()->IsSigned(); }
    uint32_t WordLength() const { return m_td ? Imp()->WordLength() : 0; }
    FXP RangeMin() const { return m_td ? Imp()->RangeMin() : FXPZero; }
    FXP RangeMax() const { return m_td ? Imp()->RangeMax() : FXPZero; }
    FXP Delta() const { return m_td ? Imp()->Delta() : FXPZero; }
    MgErr SetUnits(const TDRUnits& unitsOrNone) { return m_td ? Imp()->SetUnits(unitsOrNone.GetImpPtr()) : kFailureErr; }
    MgErr RemoveUnits() { return m_td ? Imp()->RemoveUnits() : kFailureErr; }
};
