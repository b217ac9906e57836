/*
 * Forwards calls on TDR and TDW references to the descriptor object in m_td and supplies the
 * answer when there is none. CloneOrCheckOut leads from a shared descriptor to a writable one, and
 * CheckIn leads back. For saving, a descriptor first handles itself and may report an index; if it
 * reports none, the writer's table takes it through AddType. WriteTDIndex later looks the index up
 * in that table, so the descriptor must have been added before.
 */
#include "types/core/descriptors/TDR.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"

// Conversions

TDW TDR::CloneOrCheckOut() const { return m_td ? TDW(m_td->CloneOrCheckOut()) : TDW(); }
TDR TDW::CheckIn() const { return m_td ? TDR(m_td->CheckIn()) : GNullTD(); }

int32_t TDR::Accept(ITDVisitor* visitor) const
{
    if (m_td)
        m_td->Accept(visitor);
    // Tells only whether there was a descriptor to visit, not how the visit went.
    return m_td.IsValid();
}

// Label and typedef

TDRName TDR::GetNameAttr() const { return m_td ? TDRName(m_td->GetNameAttr()) : TDRName(); }
TDRTypedef TDR::GetTypedef() const { return m_td ? TDRTypedef(m_td->GetTypedefAttr()) : TDRTypedef(); }
// Wraps the same attribute as GetTypedef, but as a plain TDRAttribute.
TDRAttribute TDR::GetTypedefAttr() const { return m_td ? TDRAttribute(m_td->GetTypedefAttr()) : TDRAttribute(); }

MgErr TDW::SetName(const TDRName& nameOrNone) { return m_td ? m_td->SetNameAttr(nameOrNone.GetImpPtr()) : kFailureErr; }
MgErr TDW::SetTypedef(const TDRTypedef& typedefOrNone)
{
    return m_td ? m_td->SetTypedefAttr(typedefOrNone.GetImpPtr()) : kFailureErr;
}

MgErr TDW::SetMarkBit(bool mark)
{
    if (!m_td)
        return kFailureErr;
    m_td->SetMarkBit(mark);
    return kNoErr;
}

MgErr TDW::SetGenericness(bool generic)
{
    if (!m_td)
        return kFailureErr;
    m_td->SetGenericness(generic);
    return kNoErr;
}

// Data

int32_t TDR::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    return m_td ? m_td->VerifyData(datum, context) : 0x100000;
}

MgErr TDR::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    return m_td ? m_td->InflateDefData(datum, keep, clear) : kArgErr;
}

MgErr TDR::DeflateDatum(OrNull<void*> datum, Bool32 dispose) const
{
    // The end is one datum further, by the size on the running platform: with a DataSize of 8, the
    // range is the 8 bytes from datum on.
    return m_td ? m_td->DeflateData(datum, static_cast<uint8_t*>(datum) + DataSize(), dispose) : kNoErr;
}

MgErr TDR::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    // An empty range, where datum equals datumEnd, counts as success and never reaches the
    // descriptor.
    return m_td && datum < datumEnd ? m_td->ShrinkData(datum, datumEnd, keepElements) : kNoErr;
}

int32_t TDR::ReadData(JQDataReader* reader, OrNull<void*> datum, int32_t count, MgErr* err) const
{
    // An earlier error makes this call a no-op and stays in *err, so a caller can chain several
    // reads and check once at the end.
    if (!m_td || *err)
        return 0;
    const int32_t size = m_td->ReadData(reader, datum, count);
    *err = reader->GetError();
    return size;
}

int32_t TDR::WriteData(JQDataWriter* writer, OrNull<const void*> datum, int32_t count, MgErr* err) const
{
    if (!m_td || *err)
        return 0;
    const int32_t size = m_td->WriteData(writer, datum, count);
    *err = writer->GetError();
    return size;
}

MgErr TDR::CopyData(const void* source, void* destination, OrNull<const JQContext*> context, CopyFlags flags) const
{
    if (!source || !destination)
        return kArgErr;
    return m_td ? m_td->CopyData(source, destination, flags, context) : kFailureErr;
}

MgErr TDR::CopyDataConvert(const TDR& destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    if (!source || !destination)
        return kArgErr;
    return m_td && destinationTD ? m_td->CopyDataConvert(destinationTD.m_td.Get(), source, destination, flags) : kFailureErr;
}

MgErr TDR::ResetToDefaultData(void* datum) const
{
    if (!datum)
        return kArgErr;
    return m_td ? m_td->ResetToDefaultData(datum) : kFailureErr;
}

int32_t TDR::CompareClassData(int32_t differences, const void* datum, const TDR& otherOrNone, TDR* result) const
{
    if (!datum)
        return kArgErr;
    if (!m_td)
        return kFailureErr;
    TDImp* found = nullptr;
    // The descriptor sets found only if it has another one to report; otherwise *result falls back
    // to this one. The early returns above leave *result untouched.
    const int32_t answer = m_td->CompareClassData(differences, datum, otherOrNone.m_td.Get(), &found);
    *result = found ? TDR(found) : TDR(m_td);
    return answer;
}

// Comparison

uint32_t TDR::CmpTD(const TDR& otherOrNone, CmpFlags flags) const
{
    // Also covers two null references, so below, a null on either side means that just one is
    // null.
    if (*this == otherOrNone)
        return 0;
    return m_td && otherOrNone ? CmpTDImp(m_td.Get(), otherOrNone.m_td.Get(), flags) : kDiffType;
}

uint32_t TDR::CmpTDThroughSingleClusters(const TDR& otherOrNone) const
{
    if (*this == otherOrNone)
        return 0;
    // The :: is needed: inside the member, the plain name would find the member itself, which
    // hides the free function.
    return m_td && otherOrNone ? ::CmpTDThroughSingleClusters(m_td.Get(), otherOrNone.m_td.Get()) : kDiffType;
}

int32_t TDR::CompareForSorting(const TDR& otherOrNone) const
{
    if (*this == otherOrNone)
        return 0;
    // With one null reference, the difference gives the order: null against valid is 0 - 1 = -1,
    // valid against null is 1 - 0 = 1.
    return m_td && otherOrNone ? CompareTDImpForSorting(m_td.Get(), otherOrNone.m_td.Get()) : m_td.IsValid() - otherOrNone.IsValid();
}

// Saving

MgErr TDR::FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const
{
    if (!m_td)
        return kFailureErr;
    // -1 means that no index was reported; 0 is a valid index.
    int32_t found = -1;
    const MgErr err = m_td->FlattenTDForSaving(writer, &found);
    if (!err && found < 0)
        return writer->AddType(m_td, index);
    if (index)
        *index = found;
    return err;
}

MgErr TDR::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    if (!m_td)
        return kFailureErr;
    int32_t found = -1;
    const MgErr err = m_td->GetFlatSizeForSaving(size, writer, &found);
    // Groups as (err || found >= 0) ? err : AddType. Measuring thus adds types to the writer's
    // table, too.
    return err || found >= 0 ? err : writer->AddType(m_td, nullptr);
}

bool WriteTDIndex(const TDImp* td, TDDataWriter* writer)
{
    const int32_t index = writer->GetTypeIndex(td);
    if (index >= 0)
        writer->WriteVariableSizeField(index);
    return index >= 0;
}
