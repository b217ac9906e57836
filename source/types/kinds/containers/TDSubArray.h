// Views of elements that belong to an array somewhere else: a row, a column, a part. The datum is a record, and
// copying it copies no element.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/TDArrayBase.h"

struct SubArray {
    uint8_t* dataPtr;                 // the first element; null: no elements
    StridedDimension dimensions[1];   // as many as the descriptor has, outermost first
};
static_assert(sizeof(SubArray) == 12);

class TDSubArrayImp : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    TDSubArrayImp() = default;  // one variable dimension, no element yet

    TDTypeCode GetTypeCode() const override { return kTCSubArray; }
    TDImpPtr NewInstance() const override { return new TDSubArrayImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsArray() const override { return true; }
    bool IsSubArrayOnly() const override { return true; }
    bool IsSubType() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override { return 0; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;  // kArgErr: data are read as arrays
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;  // as arrays
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
};

class TDWSubArray : public TDWOfKind<TDWArrayBase, &TDImp::IsSubArrayOnly> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWSubArray(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDSubArrayImp, label)) {}
};

class TDRSubArray : public TDROfKind<TDRArrayBase, &TDImp::IsSubArrayOnly> {
public:
    using TDROfKind::TDROfKind;
    TDRSubArray(int32_t dimensions, const TDR& elementOrNone, OrNull<const char*> label = nullptr);  // all of them variable
    explicit TDRSubArray(OrNull<const char*> label) : TDROfKind(TDWSubArray(label)) {}
    explicit TDRSubArray(const TDRArrayBase& source);  // a view of such an array; not checked in

    // Of the fields in the record; 0 for a null reference and, reported, for a dimension outside.
    int32_t GetDataPtrOffset(OrNull<ITargetPlatformAlignment*> target = nullptr) const;
    int32_t GetDimSizeOffset(uint32_t dimension, OrNull<ITargetPlatformAlignment*> target = nullptr) const;
    int32_t GetStrideOffset(uint32_t dimension, OrNull<ITargetPlatformAlignment*> target = nullptr) const;
};

const TDR& GetSubArrayXTD();           // one variable dimension, no element
const TDR& GetDimensionSpecifierTD();  // the record's parts as clusters, for the layout on other targets
const TDR& GetSubArrayTD();
using TDSubArrayFactory = TDFactoryOf<TDSubArrayImp, GetSubArrayXTD>;
inline constinit TDSubArrayFactory gSubArrayFactory;

OUTSIDE_API uint8_t* GetSubArrayEltPtr(const SubArray* view, const int32_t* indices, int32_t dimensions);
// Whether the elements lie in one block, without gaps and in order.
OUTSIDE_API bool IsContiguousSubArray(const StridedDimension* dimension, int32_t dimensions, int32_t eltSize);
