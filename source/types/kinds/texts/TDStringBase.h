// Base class of strings, pictures, tags, paths and views of strings. They have a declared size in bytes
// (DeclaredSize.h).
//
// The data functions here are for a datum that is a handle to an LStr, or null for the empty string. If the size is
// bounded or fixed, the handle always has room for all of it, and a fixed string keeps its length.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/kinds/containers/DeclaredSize.h"

class TDStringBaseImp : public TDImp {
public:
    int32_t GetSize() const { return m_size; }
    void SetSize(DeclaredSize size);

    uint32_t ComputeHashValue() const override { return TDImp::ComputeHashValue() + m_size; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsStringBase() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;  // returns 0 or kBadStringData
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return 2; }
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    // Returns the number of bytes released.
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    // Returns the number of bytes released.
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override { return IsFixedSize(m_size); }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    // Cuts off text that doesn't fit. Null is the empty string.
    MgErr StoreCopy(OrNull<LStrHandle> text, void* datum) const;
    // Converts to the same kind, and between strings and tags.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

protected:
    explicit TDStringBaseImp(DeclaredSize size = kVariableSize) : m_size(size) {}

    // The number of bytes that data always have room for.
    int32_t Capacity() const { return m_size == kVariableSize ? 0 : DeclaredCapacity(m_size); }
    // Implements CmpTD for strings and their views.
    uint32_t CmpTextTD(const TDImp* other, CmpFlags flags) const;
    // Implements CmpTD for kinds that can only be compared with their own kind.
    uint32_t CmpOwnKind(const TDImp* other) const;
    int32_t ReportUnsound(const void* datum) const;               // returns kBadStringData

private:
    MgErr ReadString(JQDataReader* reader, LStrHandle* string) const;

    int32_t m_size;
};

constexpr int32_t kBadStringData = 0x400;

class TDRStringBase : public TDROfKind<TDR, &TDImp::IsStringBase> {
public:
    using TDROfKind::TDROfKind;
    int32_t GetSize() const { return m_td ? static_cast<const TDStringBaseImp*>(m_td.Get())->GetSize() : 0; }
};

class TDWStringBase : public TDWOfKind<TDW, &TDImp::IsStringBase> {
public:
    using TDWOfKind::TDWOfKind;
    void SetSize(DeclaredSize size);
};
