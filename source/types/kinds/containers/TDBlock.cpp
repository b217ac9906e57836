#include "types/kinds/containers/TDBlock.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/numbers/PlainWord.h"
#include "types/kinds/numbers/TDBoolean.h"
#include <algorithm>

static int32_t Order(int64_t a, int64_t b) { return (a > b) - (a < b); }
static const void* At(const void* datum, int32_t offset) { return static_cast<const uint8_t*>(datum) + offset; }
static void* At(void* datum, int32_t offset) { return static_cast<uint8_t*>(datum) + offset; }

// Blocks with a size of their own

static int32_t SizeOf(const TDImp& td) { return static_cast<const TDSizedBlockImp&>(td).GetSize(); }

void TDSizedBlockImp::SetSize(int32_t size)
{
    ClearHash();
    m_size = size;
}

bool TDSizedBlockImp::IsSameAs(const TDImp& other) const
{
    return this == &other || (TDImp::IsSameAs(other) && m_size == SizeOf(other));
}

int32_t TDSizedBlockImp::CompareForSorting(const TDImp* other) const { return Order(m_size, SizeOf(*other)); }

MgErr TDSizedBlockImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    *size += sizeof m_size;
    return TDImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDSizedBlockImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteI32(m_size);
    return kNoErr;
}

MgErr TDSizedBlockImp::ConstructTD(TDDataReader* reader)
{
    SetSize(reader->ReadI32());
    return kNoErr;
}

MgErr TDSizedBlockImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    MoveBlock(source, destination, DataSizeCore(nullptr));
    return kNoErr;
}

MgErr TDSizedBlockImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t) const
{
    if (destinationTD->GetTypeCode() != GetTypeCode())
        return RefuseConversion(this, destinationTD);
    if (SizeOf(*destinationTD) != m_size) {
        DBG_REPORT(kDWarn, "CopyDataConvert sz=" << SizeOf(*destinationTD) << ", szSrc=" << m_size);
        return kArgErr;
    }
    return CopyData(source, destination, 0, nullptr);
}

uint32_t TDBlockImp::CmpTD(const TDImp* other, int32_t, uint32_t) const
{
    return other->IsBlock() && SizeOf(*other) == GetSize() ? 0u : kDiffType;
}

static uint16_t AlignmentOf(const TDImp& td) { return td.GetAlignment(nullptr); }

void TDAlignedBlockImp::SetAlignment(uint16_t alignment)
{
    ClearHash();
    m_alignment = alignment;
}

bool TDAlignedBlockImp::IsSameAs(const TDImp& other) const
{
    return TDSizedBlockImp::IsSameAs(other) && m_alignment == AlignmentOf(other);
}

uint32_t TDAlignedBlockImp::CmpTD(const TDImp* other, int32_t, uint32_t) const
{
    return other->IsAlignedBlock() && SizeOf(*other) == GetSize() && AlignmentOf(*other) == m_alignment ? 0u : kDiffType;
}

int32_t TDAlignedBlockImp::CompareForSorting(const TDImp* other) const
{
    const int32_t order = TDSizedBlockImp::CompareForSorting(other);
    return order ? order : Order(m_alignment, AlignmentOf(*other));
}

MgErr TDAlignedBlockImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    *size += sizeof m_alignment;
    return TDSizedBlockImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDAlignedBlockImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    const MgErr err = TDSizedBlockImp::FlattenTDPartsForSaving(writer);
    writer->WriteI16(m_alignment);
    return err;
}

MgErr TDAlignedBlockImp::ConstructTD(TDDataReader* reader)
{
    const MgErr err = TDSizedBlockImp::ConstructTD(reader);
    SetAlignment(reader->ReadI16());
    return err;
}

// Blocks like another type

MgErr TDBlockContainerImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t) const
{
    constexpr uint32_t kOtherLayout = kDiffFields | kDiffDims | kDiffType | kDiffConvert | kDiffSizes;
    if (CmpTDImp(destinationTD, this, 0) & kOtherLayout) {
        DBG_REPORT(kDWarn, "CopyDataConvert block reallooc? tcDst=" << DbgFmtHex(destinationTD->GetTypeCode())
                                                                    << ", tcSrc=" << DbgFmtHex(GetTypeCode()));
        return kArgErr;
    }
    MoveBlock(source, destination, destinationTD->DataSizeCore(nullptr));
    return kNoErr;
}

int32_t TDTypeBlockImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return TDR(GetEltTDImpPtr()).DataSize(target); }

int32_t TDTypeBlockImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const
{
    return GetEltTDImpPtr() ? GetEltTDImpPtr()->GetAlignment(target) : 1;
}

MgErr TDTypeBlockImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    MoveBlock(source, destination, DataSizeCore(nullptr));
    return kNoErr;
}

void TDTypeBlockImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    if (TDR(GetEltTDImpPtr()).DataShapeOne())
        reader->SetError(kArgErr);
    else
        TDBlockContainerImp::ReadDatum(reader, datum);
}

void TDTypeBlockImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    if (TDR(GetEltTDImpPtr()).DataShapeOne())
        writer->SetError(kArgErr);
    else
        TDBlockContainerImp::WriteDatum(writer, datum);
}

uint32_t TDTypeBlockImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    return other->IsTypeBlock() ? CmpElementTD(*other, flags) : kDiffType;
}

uint32_t TDVoidBlockImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    return other->IsVoidBlock() ? CmpElementTD(*other, flags) : kDiffType;
}

// Repeated blocks: the type

static uint32_t CountOf(const TDImp& td) { return static_cast<const TDRepeatedBlockImp&>(td).GetRepeatCount(); }

void TDRepeatedBlockImp::SetRepeatCount(uint32_t count)
{
    ClearHash();
    m_count = count;
}

bool TDRepeatedBlockImp::IsSameAs(const TDImp& other) const
{
    return TDBlockContainerImp::IsSameAs(other) && m_count == CountOf(other);
}

uint32_t TDRepeatedBlockImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    if (!other->IsRepeatedBlock())
        return kDiffType;
    return m_count == CountOf(*other) ? CmpElementTD(*other, flags) : kDiffFields;
}

int32_t TDRepeatedBlockImp::CompareForSorting(const TDImp* other) const
{
    const int32_t order = TDBlockContainerImp::CompareForSorting(other);
    return order ? order : Order(m_count, CountOf(*other));
}

MgErr TDRepeatedBlockImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    return FlatSizeWithParts(sizeof m_count, size, writer, index);
}

MgErr TDRepeatedBlockImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteU32(m_count);
    return TDBlockContainerImp::FlattenTDPartsForSaving(writer);
}

MgErr TDRepeatedBlockImp::ConstructTD(TDDataReader* reader)
{
    SetRepeatCount(reader->ReadU32());
    if (const MgErr err = TDBlockContainerImp::ConstructTD(reader))
        return err;
    return FullSize(nullptr) <= INT32_MAX ? kNoErr : kFlattenedDataErr;
}

void TDRepeatedBlockImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const
{
    cursor->ReadU32();
    TDBlockContainerImp::ConvertTDIndicesToTDImpPtrs(cursor);
}

// Repeated blocks: the data

int64_t TDRepeatedBlockImp::FullSize(OrNull<ITargetPlatformAlignment*> target) const
{
    return int64_t(m_count) * TDR(GetEltTDImpPtr()).DataSize(target);
}

int32_t TDRepeatedBlockImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    const int64_t size = FullSize(target);
    return size <= INT32_MAX ? int32_t(size) : 0;
}

int32_t TDRepeatedBlockImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const
{
    const int32_t largest = target ? target->GetAlignment() : gDSAlignment;
    if (largest <= 1 || !GetEltTDImpPtr())
        return 1;
    return target && target->GetCurrentSpecialClusterRules() == 1 ? largest : GetEltTDImpPtr()->GetAlignment(target);
}

// Calls visitElement(element, offset) for each element until one call returns a value other than 0, and returns that value.
// Elements without data aren't visited.
template <class Visit> int32_t TDRepeatedBlockImp::ForEachElt(Visit visitElement) const
{
    const int32_t end = DataSizeCore(nullptr), size = end / std::max(m_count, 1u);
    int32_t result = 0;
    for (int32_t offset = 0; offset < end && !result; offset += size)
        result = visitElement(*GetEltTDImpPtr(), offset);
    return result;
}

template <class Measure> int32_t TDRepeatedBlockImp::SumOfElts(Measure measureElement) const
{
    int32_t sum = 0;
    ForEachElt([&](const TDImp& element, int32_t offset) {
        sum += measureElement(element, offset);
        return 0;
    });
    return sum;
}

MgErr TDRepeatedBlockImp::InflateDefData(void* datum, InflateKeep keep, InflateClear) const
{
    if (!DataSizeCore(nullptr))
        return kNoErr;
    if (!keep)
        ClearDatumIfRequested(datum, this, kClearsFirst);
    return InflateElements(*GetEltTDImpPtr(), static_cast<uint8_t*>(datum), m_count, keep);
}

MgErr TDRepeatedBlockImp::ResetToDefaultData(void* datum) const
{
    if (!DataShape(kShapeHoldsHandles))
        return InflateDefData(datum, kForNewDatum, kClearsFirst);
    return ForEachElt([&](const TDImp& element, int32_t offset) { return element.ResetToDefaultData(At(datum, offset)); });
}

// Returns the end of an element, limited to `end`.
static void* EndOfElt(const TDImp& element, void* datum, void* end) { return std::min(end, At(datum, element.DataSizeCore(nullptr))); }

MgErr TDRepeatedBlockImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    if (!datum || datum >= datumEnd || !DataShape(kShapeHoldsHandles))
        return 0;
    return SumOfElts([&](const TDImp& element, int32_t offset) {
        return element.DeflateData(At(datum, offset), EndOfElt(element, At(datum, offset), datumEnd), dispose);
    });
}

MgErr TDRepeatedBlockImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    if (!DataShape(kShapeHoldsHandles))
        return 0;
    return SumOfElts([&](const TDImp& element, int32_t offset) {
        return element.ShrinkData(At(datum, offset), EndOfElt(element, At(datum, offset), datumEnd), keepElements);
    });
}

int32_t TDRepeatedBlockImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    if (!DataShape(kShapeHoldsHandles))
        return 0;
    return ForEachElt([&](const TDImp& element, int32_t offset) {
        const ArrayProblems problem = ArrayProblems(element.VerifyData(At(datum, offset), context));
        return problem ? ReportProblem(problem, datum, offset) : 0;
    });
}

int32_t TDRepeatedBlockImp::DefinedType(Bool32 fallback) const { return m_count ? TDR(GetEltTDImpPtr()).DefinedType(fallback) : 0; }

int32_t TDRepeatedBlockImp::DataShape(ShapeType shape) const
{
    return m_count && GetEltTDImpPtr() && GetEltTDImpPtr()->DataShape(shape) > 0;
}

int32_t TDRepeatedBlockImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    if (!datum || (DataSizeCore(nullptr) && HasOneFlatSize(*GetEltTDImpPtr())))
        return int32_t(std::min<int64_t>(int64_t(m_count) * TDR(GetEltTDImpPtr()).FlatDataSize(writer, nullptr), INT32_MAX));
    return SumOfElts([&](const TDImp& element, int32_t offset) { return element.FlatDataSize(writer, At(datum, offset)); });
}

bool TDRepeatedBlockImp::IsFlatDataFixedSize() const { return !m_count || TDR(GetEltTDImpPtr()).IsFlatDataFixedSize(); }

void TDRepeatedBlockImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    const int64_t elements = DataSizeCore(nullptr) ? int64_t(count) * m_count : 0;
    if (elements > INT32_MAX)
        reader->SetError(kFlattenedDataErr);
    else if (elements)
        GetEltTDImpPtr()->ReadRun(reader, data, elements);
}

void TDRepeatedBlockImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    if (DataSizeCore(nullptr))
        GetEltTDImpPtr()->WriteRun(writer, data, count * m_count);  // each datum has m_count elements
}

MgErr TDRepeatedBlockImp::CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const
{
    const bool otherBooleans = flags & kCopyToBooleanU16;
    if (!otherBooleans && !DataShape(kShapeHoldsHandles)) {
        MoveBlock(source, destination, DataSizeCore(nullptr));
        return kNoErr;
    }
    const TDImpPtr to = otherBooleans && GetEltTDImpPtr() ? CloneWithOtherBooleans(*GetEltTDImpPtr()) : GetEltTDImpPtr();
    if (!to)
        return GetEltTDImpPtr() ? kMemErr : kNoErr;
    return ForEachElt([&, size = to->DataSizeCore(nullptr), target = 0](const TDImp& element, int32_t offset) mutable {
        return element.CopyData(At(source, offset), At(destination, std::exchange(target, target + size)), flags, context);
    });
}

MgErr TDRepeatedBlockImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                              ConvertFlags flags) const
{
    if (!destinationTD->IsRepeatedBlock()) {
        DBG_REPORT(kDWarn, "CopyDataConvert:  destination is not a repeated block!");
        return kArgErr;
    }
    const auto& row = static_cast<const TDRepeatedBlockImp&>(*destinationTD);
    if (row.m_count != m_count) {
        DBG_REPORT(kDWarn, "CopyDataConvert elts=" << row.m_count << ", eltsSrc=" << m_count);
        return kArgErr;
    }
    const TDR to(row.GetEltTDImpPtr());
    if (m_count && row.FullSize(nullptr) > INT32_MAX)
        return kArgErr;
    return ForEachElt([&, target = 0](const TDImp& element, int32_t offset) mutable {
        return TDR(&element).CopyDataConvert(to, At(source, offset), At(destination, std::exchange(target, target + to.DataSize())), flags);
    });
}

// References

void TDBlockImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRBlock, TDWBlock>(this, visitor); }
void TDAlignedBlockImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRAlignedBlock, TDWAlignedBlock>(this, visitor); }
void TDTypeBlockImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRTypeBlock, TDWTypeBlock>(this, visitor); }
void TDVoidBlockImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRVoidBlock, TDWVoidBlock>(this, visitor); }
void TDRepeatedBlockImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRRepeatedBlock, TDWRepeatedBlock>(this, visitor); }

MgErr TDWSizedBlock::SetSize(int32_t size)
{
    if (!m_td)
        return kFailureErr;
    static_cast<TDSizedBlockImp*>(m_td.Get())->SetSize(size);
    return kNoErr;
}

MgErr TDWAlignedBlock::SetAlignment(int32_t alignment)
{
    if (!m_td)
        return kFailureErr;
    static_cast<TDAlignedBlockImp*>(m_td.Get())->SetAlignment(alignment);
    return kNoErr;
}

MgErr TDWRepeatedBlock::SetRepeatCount(uint32_t count)
{
    if (!m_td)
        return kFailureErr;
    static_cast<TDRepeatedBlockImp*>(m_td.Get())->SetRepeatCount(count);
    return kNoErr;
}

const TDR& GetBlockTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRBlock(TDWBlock(0, nullptr)); });
}

const TDR& GetAlignedBlockTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRAlignedBlock(0, 1); });
}

const TDR& GetVoidBlockTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRVoidBlock(TDWVoidBlock(TDR(), nullptr)); });
}

const TDR& GetRepeatedBlockTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRRepeatedBlock(TDWRepeatedBlock(0, TDR(), nullptr)); });
}
