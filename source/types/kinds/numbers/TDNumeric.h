// Numbers: what all kinds of them share. TDBasicNumeric.h has the integers and floating-point types,
// TDFixedPoint.h the fixed-point ones.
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
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;  // zeros after an error
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;

    // Whether every value survives.
    bool ConversionIsLossless(const AnyTDImp* destination) const override;

    virtual MgErr SetUnits(const TDUnitsImpPtr& unitsOrNone);  // reported where a kind has none
    virtual TDUnitsImpPtr GetUnits() const { return nullptr; }
    virtual MgErr RemoveUnits() { return kNoErr; }

    // Lengths are in bits. A complex number counts with both parts.
    virtual bool IsFractional() const = 0;  // real numbers with a fraction
    virtual bool IsSigned() const { return true; }
    virtual uint32_t WordLength() const = 0;
    virtual int16_t IntegerWordLength() const { return IsInteger() ? WordLength() : 0; }
    virtual uint32_t RealPartWordLength() const { return WordLength(); }
    virtual FXP RangeMin() const = 0;
    virtual FXP RangeMax() const = 0;
    virtual FXP Delta() const = 0;  // 0 for floating point
    double RangeMinF64() const { return RangeMin().ToFloat64(); }
    double RangeMaxF64() const { return RangeMax().ToFloat64(); }
    virtual int16_t MinBitPos() const { return 0; }
    virtual int16_t MaxBitPos() const = 0;
    void InitializeData(void* datum) const;  // to 0

    // 1 in what: the label, an enum's items and units; 2: the typedef; 4: the encoding of fixed-point numbers. What the
    // source lacks stays as it is. False when the source is none for that.
    // what: what CopyAttributes copies, added up. 1: the label, an enum's items and units; 2: the typedef; 4: the encoding of fixed-point numbers.
    virtual bool CopyAttributes(const TDImp* source, uint32_t what);
    // Makes the type describe exactly this datum. False: only fixed-point types can.
    virtual bool SetNumericAttributesFromData(OrNull<const ICompilerTargetInfo*> target, const TDImp* sourceTD, const void* datum) { return false; }

    // A value from or to another type. False: that is for the other type to do.
    virtual bool ConvertToNumeric(const void* source, const TDNumericImp* destinationTD, void* destination,
                                  ConvertFlags flags) const = 0;
    virtual bool ConvertFromNumeric(const TDNumericImp* sourceTD, const void* source, void* destination,
                                    ConvertFlags flags) const = 0;

    virtual int32_t CompareData(const void* a, const void* b) const = 0;  // negative, 0 or positive
    // The power of ten of a value's first digit; 0 for 0, and for null.
    virtual int32_t MSDecimalDigitPos(OrNull<const void*> datum) const = 0;
    virtual int32_t DecimalDigitsForAutoPrecision() const = 0;
    // Stores the item of MakeNumRepTD's enum that names this type in a number of any type.
    void GetNumericRepresentation(const TDR& numberTD, void* datum) const;

protected:
    using TDImp::TDImp;
    // By whichever of the two types can. False, and nothing: the other one is no number.
    bool ConvertDatum(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const;
    static int32_t FirstDigitPos(double value);

    // Flattened data, which are read in the form of the newest version.
    static constexpr uint32_t kNewestVersion = UINT32_MAX;
    virtual uint32_t FlatDatumSize(const Endianizer* order, uint32_t versionOrNewest) const = 0;
    virtual void ReadFlat(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const = 0;
    virtual void WriteFlat(const Endianizer* order, uint32_t version, const uint8_t* data, uint8_t* flat, int32_t count) const = 0;
};

// A null reference answers 0, and kFailureErr to changes.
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
    TDRUnits GetUnits() const;  // null for a number without; a null reference answers the dimensionless unit

    // With flags 8 a fixed-point destination does not note an overflow.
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
