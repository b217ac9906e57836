#include "types/kinds/containers/TDExtData.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

TDImpPtr TDExtDataFactory::CreateNewInstance(TDDataReader* reader, int16_t, MgErr& err)
{
    const auto kind = ExtDataTypeKind(reader->ReadI16());
    switch (kind) {
    case kExtDataOleVariant: return new TDOleVariantImp;
    case kExtDataIDispatch: return new TDIDispatchImp;
    case kExtDataIUnknown: return new TDIUnknownImp;
    }
    DBG_REPORT(kDWarnInternal, "ConstructEltTD(): ExtData type kind " << kind << " is invalid.");
    err = kFailureErr;
    return gNullImpPtr;
}

// All of them

static ExtDataTypeKind KindOf(const TDImp& td) { return td.IsExtData() ? static_cast<const TDExtDataImp&>(td).GetExtDataTypeKind() : ExtDataTypeKind(0); }

MgErr TDExtDataImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    *size += sizeof(int16_t);
    return TDImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDExtDataImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteI16(GetExtDataTypeKind());
    return kNoErr;
}

bool TDExtDataImp::IsSameAs(const TDImp& other) const
{
    return this == &other || (TDImp::IsSameAs(other) && GetExtDataTypeKind() == KindOf(other));
}

int32_t TDExtDataImp::CompareForSorting(const TDImp* other) const { return GetExtDataTypeKind() - KindOf(*other); }

MgErr TDExtDataImp::CopyDataConvertCore(const TDImp* destinationTD, const void*, void*, int32_t) const
{
    return destinationTD->IsOleVariant() ? kArgErr : kNotSupportedErr;
}

// Automation variants

void TDOleVariantImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDROleVariant, TDWOleVariant>(this, visitor); }

MgErr TDOleVariantImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    ClearMem(destination, 4);
    return kNoErr;
}

void TDOleVariantImp::ReadDatum(JQDataReader* reader, OrNull<void*>) const { reader->SetError(kMemErr); }
void TDOleVariantImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const { writer->WriteZeros(kFlatSize); }

uint32_t TDOleVariantImp::CmpTD(const TDImp* other, int32_t, uint32_t) const { return other->IsOleVariant() ? 0 : kDiffType; }

int32_t TDOleVariantImp::CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const
{
    if (!other->IsOleVariant())
        result |= flags & kCmpConvertible ? kDiffConvert : kDiffType;
    return 1;
}

// Addresses of interfaces

void TDIDispatchImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRIDispatch, TDWIDispatch>(this, visitor); }
void TDIUnknownImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRIUnknown, TDWIUnknown>(this, visitor); }

template <class Answer> static Answer Report(_DebugOutputLevel severity, const char* text, Answer answer)
{
    DBG_REPORT(severity, text);
    return answer;
}

int32_t TDIDispatchImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    return Report(kDWarnInternal, "Why are we getting the data size on an IDispatch type descriptor?", 0);
}

int32_t TDIUnknownImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    return Report(kDWarnInternal, "Why are we getting the data size on an IUnknown type descriptor?", 0);
}

int32_t TDExtInterfaceImp::DefinedType(Bool32) const
{
    return Report(kDWarnInternal, "IUnknown and IDispatch are not supported by DefinedType.", 0);
}

int32_t TDExtInterfaceImp::DataShape(ShapeType) const { return Report(kDWarn, "IUnknown and IDispatch don't have a shape.", 0); }

MgErr TDExtInterfaceImp::InflateDefData(void*, InflateKeep, InflateClear) const
{
    return Report(kDWarn, "IUnknown and IDispatch don't have data to inflate.", kArgErr);
}

MgErr TDExtInterfaceImp::ShrinkData(void* datum, void* datumEnd, int32_t) const
{
    return Report(kDWarn, "IUnknown and IDispatch don't have data to shrink.", 0);
}

MgErr TDExtInterfaceImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    return Report(kDWarn, "IUnknown and IDsipatch don't have data to copy.", kArgErr);
}

bool TDExtInterfaceImp::IsFlatDataFixedSize() const { return Report(kDWarn, "IUnknown and IDispatch don't have a size.", false); }

int32_t TDExtInterfaceImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    DBG_REPORT(kDWarn, "Unknown ExtDataTypeKind(" << GetExtDataTypeKind() << ")");
    return 0;
}

void TDExtInterfaceImp::ReadDatum(JQDataReader* reader, OrNull<void*>) const
{
    DBG_REPORT(kDWarn, "Unknown ExtDataTypeKind(" << GetExtDataTypeKind() << ") in TDExtDataImp::ReadData");
    reader->SetError(kCorruptErr);
}

void TDExtInterfaceImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    DBG_REPORT(kDWarn, "Unknown ExtDataTypeKind(" << GetExtDataTypeKind() << ") in TDExtDataImp::WriteData");
    writer->SetError(kCorruptErr);
}

uint32_t TDExtInterfaceImp::CmpTD(const TDImp* other, int32_t, uint32_t) const
{
    if (!other->IsExtData())
        return kDiffType;
    return Report(kDWarnInternal, "Can't compare IUnknown or IDispatch types.", 0u);
}
