/*
 * Reads, writes, copies and converts the values of one-byte booleans and of the older 16-bit ones.
 * The version of the stream chooses the flat form: two bytes up to and including
 * kLastBooleanU16Version, one byte after it, and the flat size, datum and run methods have to
 * agree on that limit. CopyData crosses between the two memory layouts, while MutateBooleanTD
 * exchanges only the descriptor, so a caller that changes the kind has to convert the data too.
 */
#include "types/kinds/numbers/TDBoolean.h"
#include "core/DebugStream.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/numbers/PlainWord.h"

static constexpr uint16_t kTrueU16 = 0x8000;

const TDR& GetBoolTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRBoolean(nullptr); });
}

void TDBooleanImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRBoolean, TDWBoolean>(this, visitor); }
void TDBooleanU16Imp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRBooleanU16, TDWBooleanU16>(this, visitor); }

MgErr TDWBoolean::SetBooleanMark(bool mark)
{
    if (!m_td)
        return kFailureErr;
    m_td->SetFlag(kTDBoolean, mark);
    return kNoErr;
}

// Flattened data

int32_t TDBooleanImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return writer->GetVersion() > kLastBooleanU16Version ? 1 : 2;
}

void TDBooleanImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    // The value is read even when there is no datum, so that the stream moves on past it.
    const uint8_t value = reader->ReadBool();
    if (datum)
        *static_cast<uint8_t*>(datum) = value;
}

void TDBooleanImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    writer->WriteBool(datum ? *static_cast<const uint8_t*>(datum) : 0);
}

void TDBooleanImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    if (reader->GetVersion() > kLastBooleanU16Version)
        reader->ReadBytes(data, count);
    else
        TDImp::ReadRun(reader, data, count);
}

void TDBooleanImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    // Without data there is no block to write, so the base method takes that run as well.
    if (writer->GetVersion() > kLastBooleanU16Version && data)
        writer->WriteBytes(data, count);
    else
        TDImp::WriteRun(writer, data, count);
}

// Copies

MgErr TDBooleanImp::CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const
{
    // The value is read before anything is written, so source and destination may be the same
    // address. A byte of 5 becomes 0x8000 in the 16-bit form, but stays 5 in a plain copy.
    const uint8_t value = *static_cast<const uint8_t*>(source);
    if (flags & kCopyToBooleanU16)
        *static_cast<uint16_t*>(destination) = value ? kTrueU16 : 0;
    else
        *static_cast<uint8_t*>(destination) = value;
    return kNoErr;
}

MgErr TDBooleanU16Imp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    *static_cast<uint8_t*>(destination) = (*static_cast<const uint16_t*>(source) & kTrueU16) != 0;
    return kNoErr;
}

MgErr TDBooleanImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t) const
{
    return destinationTD->IsBool() ? CopyData(source, destination, 0, nullptr) : RefuseConversion(this, destinationTD, "0x%04x");
}

// From one kind to the other

static int32_t ReplaceKeepingLabel(TDImpPtr* td, const TDImpPtr& other, const TDNameImpPtr& label)
{
    // The label has to be set before *td is assigned: it comes from the descriptor that *td may be
    // holding, and the assignment may release that one.
    other->SetNameAttr(label);
    *td = other;
    // 1 means that the descriptor was replaced; the callers below return 0 if it already has the
    // wanted kind.
    return 1;
}

int32_t TDBooleanImp::MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16)
{
    return toU16 ? ReplaceKeepingLabel(tdInOut, new TDBooleanU16Imp, GetNameAttr()) : 0;
}

int32_t TDBooleanU16Imp::MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16)
{
    return toU16 ? 0 : ReplaceKeepingLabel(tdInOut, new TDBooleanImp, GetNameAttr());
}
