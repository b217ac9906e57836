/*
 * Supplies the behavior that numeric types share, leaving the arithmetic and byte formats to the
 * concrete kinds. Conversions ask the source type first and then the destination type. Flattening
 * sizes a whole run of data, takes that many bytes from the reader or writer in one step, and
 * hands them to the kind's ReadFlat or WriteFlat. The reference classes forward to these methods
 * after a null check. A table of representations backs both the enum type and the lookup of a
 * type's index in it.
 */
#include "types/kinds/numbers/TDNumeric.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <cmath>

// Real and complex, or float and non-float, never count as lossless, so even a small integer to a
// double returns false. Floats compare only word lengths. Other kinds need the range to fit and a
// destination step no coarser than the source's: 0.5 into 0.25 passes, 0.25 into 0.5 does not.
bool TDNumericImp::ConversionIsLossless(const TDImp* destination) const
{
    if (!destination->IsNumeric() || IsComplex() != destination->IsComplex() || IsFloat() != destination->IsFloat())
        return false;
    const auto& other = static_cast<const TDNumericImp&>(*destination);
    if (IsFloat())
        return WordLength() <= other.WordLength();
    return RangeMin() >= other.RangeMin() && RangeMax() <= other.RangeMax() && Delta() >= other.Delta();
}

MgErr TDNumericImp::SetUnits(const TDUnitsImpPtr&)
{
    DBG_REPORT(kDWarnInternal, "Units not supported");
    return kNoErr;
}

void TDNumericImp::InitializeData(void* datum) const { ClearDatumIfRequested(datum, this, kClearsFirst); }

bool TDNumericImp::CopyAttributes(const TDImp* source, uint32_t what)
{
    if (!source->IsNumeric())
        return false;
    if (what & 1) {
        if (source->HasName())
            SetNameAttr(source->GetNameAttr()->CloneOrCheckOut());
        if (source->HasMarkBit())
            SetMarkBit(true);
    }
    if (what & 2 && source->IsTypedef())
        SetTypedefAttr(source->GetTypedefAttr());
    // True if either part was requested, even when the source had no name, mark or typedef to
    // copy.
    return what & 3;
}

bool TDNumericImp::ConvertDatum(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    if (!destinationTD->IsNumeric())
        return false;
    const auto* const other = static_cast<const TDNumericImp*>(destinationTD);
    // A kind can therefore support a pair from either side; the destination is asked only if the
    // source type declines.
    return ConvertToNumeric(source, other, destination, flags) || other->ConvertFromNumeric(this, source, destination, flags);
}

// Gives 3 for 1234 and -2 for 0.05. Zero is handled apart because its logarithm is minus infinity,
// which has no int32_t value.
int32_t TDNumericImp::FirstDigitPos(double value) { return value == 0 ? 0 : int32_t(std::floor(std::log10(std::abs(value)))); }

// Flattened data

int32_t TDNumericImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return FlatDatumSize(writer->GetEndianizer(), writer->GetVersion());
}

void TDNumericImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    const Endianizer* const order = reader->GetEndianizer();
    // Taken before the null check so that a null `data` still consumes the run.
    const uint8_t* const flat = reader->Next(FlatRunSize(count, FlatDatumSize(order, kNewestVersion)));
    if (!data)
        return;
    // After a read error the data become zeros, sized by the in-memory layout rather than the flat
    // one.
    if (flat)
        ReadFlat(order, flat, static_cast<uint8_t*>(data), count);
    else if (reader->GetError())
        ClearMem(data, count * DataSizeCore(nullptr));
}

void TDNumericImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    const Endianizer* const order = writer->GetEndianizer();
    const uint32_t size = FlatRunSize(count, FlatDatumSize(order, writer->GetVersion()));
    // Zeros fill the same size as real data, so the layout stays the same.
    if (!data)
        return writer->WriteZeros(size);
    if (uint8_t* const flat = writer->Next(size))
        WriteFlat(order, writer->GetVersion(), static_cast<const uint8_t*>(data), flat, count);
}

// References

TDRUnits TDRNumeric::GetUnits() const
{
    if (!m_td)
        return TDRUnits();
    const TDUnitsImpPtr units = Imp()->GetUnits();
    return TDRUnits(units ? units->CheckIn() : nullptr);
}

bool TDRNumeric::ConvertToNumeric(const void* source, const TDRNumeric& destinationTD, void* destination, ConvertFlags flags) const
{
    return m_td && destinationTD && Imp()->ConvertToNumeric(source, destinationTD.Imp(), destination, flags);
}

bool TDRNumeric::ConvertFromNumeric(const TDRNumeric& sourceTD, const void* source, void* destination, ConvertFlags flags) const
{
    return m_td && sourceTD && Imp()->ConvertFromNumeric(sourceTD.Imp(), source, destination, flags);
}

void TDRNumeric::GetNumericRepresentation(const TDR& numberTD, void* datum) const
{
    if (m_td)
        Imp()->GetNumericRepresentation(numberTD, datum);
}

// The enum of representations

static constexpr struct {
    // An entry's position is its enum value, so reordering changes the numbers callers see: Double
    // Precision is 1, Fixed-Point is 14.
    TDTypeCode typeCode;
    const char* name;
} kRepresentations[] = {
    {kTCFloatExt, "Extended Precision"}, {kTCFloat64, "Double Precision"},   {kTCFloat32, "Single Precision"},
    {kTCInt32, "Long"},                  {kTCInt16, "Word"},                 {kTCInt8, "Byte"},
    {kTCUInt32, "Unsigned Long"},        {kTCUInt16, "Unsigned Word"},       {kTCUInt8, "Unsigned Byte"},
    {kTCComplexExt, "Complex Extended"}, {kTCComplex128, "Complex Double"},  {kTCComplex64, "Complex Single"},
    {kTCInt64, "Quad"},                  {kTCUInt64, "Unsigned Quad"},       {kTCFixedPoint, "Fixed-Point"},
};

TDRNumeric MakeNumRepTD()
{
    TDWEnum items;
    for (const auto& representation : kRepresentations)
        items << representation.name;
    return TDRNumeric(TDWUInt32(items, "Numeric Representation"));
}

void TDNumericImp::GetNumericRepresentation(const TDR& numberTD, void* datum) const
{
    if (!numberTD.IsNumeric()) {
        DBG_REPORT(kDWarn, "Output of numeric representation must be a numeric");
        return;
    }
    int32_t index = 0;
    while (kRepresentations[index].typeCode != PlainTypeCode(GetTypeCode()))
        index++;  // always ends: each numeric kind is in the table
    // The index is a 32-bit integer here, while the caller's datum may be of another numeric kind,
    // hence the conversion.
    TDRBasicNumeric(GetiL()).Imp()->ConvertDatum(numberTD.GetTDImpPtr().Get(), &index, datum, 0);
}
