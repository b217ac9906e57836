/*
 * Implements a type descriptor whose only content of its own is a 32-bit time stamp. The stamp
 * takes part in sameness, comparison, sorting and saving, and later changes go through the setter,
 * which also clears the hash. Saving writes the stamp as four bytes, which ConstructTD reads back.
 * Calls that would handle data end in NoData, which reports them and hands back a result chosen by
 * the caller.
 */
#include "types/kinds/refnums/TDPolyKQ.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDVisitor.h"

static constexpr int32_t kTimeStampSize = 4;

static uint32_t TimeStampOf(const TDImp& td) { return static_cast<const TDPolyKQImp&>(td).GetTimeStamp(); }

void TDPolyKQImp::SetTimeStamp(uint32_t timeStamp)
{
    // The stamp is part of the hash, so a hash computed for the old stamp must go.
    ClearHash();
    m_timeStamp = timeStamp;
}

void TDWPolyKQ::SetTimeStamp(uint32_t timeStamp)
{
    if (m_td)
        static_cast<TDPolyKQImp*>(m_td.Get())->SetTimeStamp(timeStamp);
}

void TDPolyKQImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRPolyKQ, TDWPolyKQ>(this, visitor); }

bool TDPolyKQImp::IsSameAs(const TDImp& other) const
{
    // The base class has to accept the other type first, because TimeStampOf casts without a
    // check.
    return this == &other || (TDImp::IsSameAs(other) && m_timeStamp == TimeStampOf(other));
}

uint32_t TDPolyKQImp::CmpTD(const TDImp* other, int32_t, uint32_t) const
{
    if (!other->IsPolyKQ())
        return kDiffType;
    return m_timeStamp == TimeStampOf(*other) ? 0u : kDiffSlight;
}

int32_t TDPolyKQImp::CompareForSorting(const TDImp* other) const
{
    // Compared as signed numbers: 0x80000000 becomes negative and sorts before 0. Subtracting them
    // instead could overflow.
    const int32_t mine = m_timeStamp, others = TimeStampOf(*other);
    return (mine > others) - (mine < others);
}

MgErr TDPolyKQImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    *size += kTimeStampSize;
    return TDImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDPolyKQImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    // These are the four bytes that GetFlatSizeForSaving adds; both must change together.
    writer->WriteU32(m_timeStamp);
    return kNoErr;
}

MgErr TDPolyKQImp::ConstructTD(TDDataReader* reader)
{
    SetTimeStamp(reader->ReadU32());
    return kNoErr;
}

// There are no data

template <class Result> static Result NoData(const char* message, Result result)
{
    DBG_REPORT(kDWarn, message);
    return result;
}

int32_t TDPolyKQImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const { return NoData("What's the caller doing?", 0); }
MgErr TDPolyKQImp::InflateDefData(void*, InflateKeep, InflateClear) const
{
    return NoData("InflateDefData makes no sense on a polyKQ TD.", kArgErr);
}
// Returns 0, which is no error, unlike InflateDefData.
MgErr TDPolyKQImp::DeflateData(OrNull<void*> datum, void* datumEnd, int32_t) const { return NoData("DeflateData makes no sense on a polyKQ TD.", 0); }
MgErr TDPolyKQImp::ShrinkData(void* datum, void* datumEnd, int32_t) const { return NoData("ShrinkData makes no sense on a polyKQ TD.", 0); }

int32_t TDPolyKQImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return NoData("FlatDataSize makes no sense on a polyKQ TD.", 0);
}

void TDPolyKQImp::ReadDatum(JQDataReader* reader, OrNull<void*>) const
{
    reader->SetError(NoData("ReadData does not handle polyKQs!", kArgErr));
}

void TDPolyKQImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // The method returns nothing, so the writer carries the error. No bytes are written.
    writer->SetError(NoData("WriteData does not handle polyKQs!", kArgErr));
}
