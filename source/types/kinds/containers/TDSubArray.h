// Views of elements that belong to an array elsewhere, such as a row, a column or a part of it. The datum is a
// record. Copying it copies no elements.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/TDArrayBase.h"

struct SubArray {
    uint8_t* dataPtr;                 // the first element; null if there are none
    StridedDimension dimensions[1];   // one for each dimension of the type, outermost first
};
static_assert(sizeof(SubArray) == 12);

class TDSubArrayImp : public TDArrayBaseImp {
public:
    using TDArrayBaseImp::TDArrayBaseImp;
    TDSubArrayImp() = default;  // one variable dimension, no element type yet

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
    // Sets kArgErr: flattened views are arrays, so they must be read as arrays.
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;  // writes the elements as an array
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
    // All dimensions are variable.
    TDRSubArray(int32_t dimensions, const TDR& elementOrNone, OrNull<const char*> label = nullptr);
    explicit TDRSubArray(OrNull<const char*> label) : TDROfKind(TDWSubArray(label)) {}
    // Makes the type of views into such an array. Doesn't check it in.
    explicit TDRSubArray(const TDRArrayBase& source);

    // Return the offset of a field in the record. They return 0 for a null reference, and also, reporting it, for a
    // dimension that doesn't exist.
    int32_t GetDataPtrOffset(OrNull<ITargetPlatformAlignment*> target = nullptr) const;
    int32_t GetDimSizeOffset(uint32_t dimension, OrNull<ITargetPlatformAlignment*> target = nullptr) const;
    int32_t GetStrideOffset(uint32_t dimension, OrNull<ITargetPlatformAlignment*> target = nullptr) const;
};

const TDR& GetSubArrayXTD();           // one variable dimension, no element type
// The parts of the record as clusters, used to compute its layout on other targets.
const TDR& GetDimensionSpecifierTD();
const TDR& GetSubArrayTD();
using TDSubArrayFactory = TDFactoryOf<TDSubArrayImp, GetSubArrayXTD>;
inline constinit TDSubArrayFactory gSubArrayFactory;

CPP_API uint8_t* GetSubArrayEltPtr(const SubArray* view, const int32_t* indices, int32_t dimensions);
// Returns whether the elements form one block, without gaps and in order.
CPP_API bool IsContiguousSubArray(const StridedDimension* dimension, int32_t dimensions, int32_t eltSize);
