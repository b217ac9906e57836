// Values of an external object model. This engine has no automation objects, but programs and types that mention them
// must load and run. Such types are therefore read, written and compared, and their values are empty.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"

enum ExtDataTypeKind : int16_t {  // these numbers are stored in files
    kExtDataOleVariant = 1,
    kExtDataIDispatch = 2,
    kExtDataIUnknown = 3,
};

class TDExtDataImp : public TDImp {
public:
    virtual ExtDataTypeKind GetExtDataTypeKind() const = 0;

    uint32_t ComputeHashValue() const override { return TDImp::ComputeHashValue() + GetExtDataTypeKind(); }
    TDTypeCode GetTypeCode() const override { return kTCExtData; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsExtData() const override { return true; }
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
};

// A datum is a handle, which is always null.
class TDOleVariantImp final : public TDExtDataImp {
public:
    ExtDataTypeKind GetExtDataTypeKind() const override { return kExtDataOleVariant; }
    TDImpPtr NewInstance() const override { return new TDOleVariantImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsOleVariant() const override { return true; }

    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 4; }
    int32_t DefinedType(Bool32 fallback) const override { return 1; }
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override { return 0; }
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override { return kFlatSize; }
    bool IsFlatDataFixedSize() const override { return true; }
    // Sets kMemErr: such data can't be read.
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const override;

private:
    static constexpr int32_t kFlatSize = 16;
};

// Addresses of interfaces have no data. Every function that needs data reports that.
class TDExtInterfaceImp : public TDExtDataImp {
public:
    int32_t DefinedType(Bool32 fallback) const override;
    int32_t DataShape(ShapeType shape) const override;
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override { return 0; }
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override;
    // Reading and writing set kCorruptErr.
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
};

class TDIDispatchImp final : public TDExtInterfaceImp {
public:
    ExtDataTypeKind GetExtDataTypeKind() const override { return kExtDataIDispatch; }
    TDImpPtr NewInstance() const override { return new TDIDispatchImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsIDispatch() const override { return true; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
};

class TDIUnknownImp final : public TDExtInterfaceImp {
public:
    ExtDataTypeKind GetExtDataTypeKind() const override { return kExtDataIUnknown; }
    TDImpPtr NewInstance() const override { return new TDIUnknownImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsIUnknown() const override { return true; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
};

class TDRExtData : public TDROfKind<TDR, &TDImp::IsExtData> {
public:
    using TDROfKind::TDROfKind;
    ExtDataTypeKind GetExtDataTypeKind() const { return m_td ? static_cast<const TDExtDataImp&>(*m_td).GetExtDataTypeKind() : ExtDataTypeKind(0); }
};
class TDWExtData : public TDWOfKind<TDW, &TDImp::IsExtData> {
public:
    using TDWOfKind::TDWOfKind;
};

#define TD_EXT_DATA(Kind)                                                \
    class TDR##Kind : public TDROfKind<TDRExtData, &TDImp::Is##Kind> {   \
    public:                                                              \
        using TDROfKind::TDROfKind;                                      \
    };                                                                   \
    class TDW##Kind : public TDWOfKind<TDWExtData, &TDImp::Is##Kind> {   \
    public:                                                              \
        using TDWOfKind::TDWOfKind;                                      \
        TDW##Kind() : TDWOfKind(TDImpPtr(new TD##Kind##Imp)) {}          \
    };
TD_EXT_DATA(OleVariant)
TD_EXT_DATA(IDispatch)
TD_EXT_DATA(IUnknown)
#undef TD_EXT_DATA

// Reads the kind of external data, which comes first in a record, and creates the class that belongs to it.
class TDExtDataFactory final : public TDTypeFactory {
public:
    TDImpPtr CreateNewInstance(TDDataReader* reader, int16_t typeCode, MgErr& err) override;
};
inline constinit TDExtDataFactory gExtDataFactory;
