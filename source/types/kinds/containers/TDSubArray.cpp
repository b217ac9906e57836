/*
 * Describes a view record, which is a data pointer followed by a size and a stride for each
 * dimension, and reaches the elements through it. Offsets come from the C++ struct when no target
 * is given, and otherwise from cluster types that mirror it. Copying and shrinking handle the
 * record alone, while writing and conversion work on the elements.
 */
#include "types/kinds/containers/TDSubArray.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDPtr.h"

// The record's layout. For other targets it is described by clusters, with a single dimension.

const TDR& GetDimensionSpecifierTD()
{
    static constinit StaticTDHolder typeContainer;
    // The order of the fields matters: FieldOffset is asked for field 0 as the size and field 1 as
    // the stride.
    return StaticTD(typeContainer, [] { return TDRCluster(TDWCluster("DimensionSpecifier") << TDWInt32("dimensionSize") << TDWPtr("stride")); });
}

const TDR& GetSubArrayTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        // One repetition is enough, because only the offset of the first dimension is taken from
        // this cluster. DimensionOffset adds the others.
        const TDWRepeatedBlock dimensions(1, GetDimensionSpecifierTD(), "dimensionSpecifier");
        return TDRCluster(TDWCluster("SubArray") << TDWPtr("dataPtr") << dimensions);
    });
}

static int32_t DimensionOffset(uint32_t dimension, OrNull<ITargetPlatformAlignment*> target)
{
    // The pointer takes 4 bytes here and each dimension 8, so dimension 1 starts at 4 + 1 * 8 =
    // 12.
    if (!target)
        return offsetof(SubArray, dimensions) + dimension * sizeof(StridedDimension);
    return TDRCluster(GetSubArrayTD()).GetEltOffset(1, target) + dimension * GetDimensionSpecifierTD().DataSize(target);
}

// The offset just past the last dimension is the size of the record, such as 4 + 2 * 8 = 20 for
// two dimensions without a target.
int32_t TDSubArrayImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return DimensionOffset(NumDims(), target); }
int32_t TDSubArrayImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }

int32_t TDRSubArray::GetDataPtrOffset(OrNull<ITargetPlatformAlignment*>) const { return 0; }

static int32_t FieldOffset(const TDRSubArray& td, uint32_t dimension, uint32_t field, OrNull<ITargetPlatformAlignment*> target)
{
    if (!td)
        return 0;
    if (dimension >= td.GetNumDims()) {
        DBG_REPORT(kDWarn, " Invalid dimension ");
        return 0;
    }
    return DimensionOffset(dimension, target) + TDRCluster(GetDimensionSpecifierTD()).GetEltOffset(field, target);
}

int32_t TDRSubArray::GetDimSizeOffset(uint32_t dimension, OrNull<ITargetPlatformAlignment*> target) const { return FieldOffset(*this,
    dimension, 0, target); }
int32_t TDRSubArray::GetStrideOffset(uint32_t dimension, OrNull<ITargetPlatformAlignment*> target) const { return FieldOffset(*this,
    dimension, 1, target); }

uint8_t* GetSubArrayEltPtr(const SubArray* view, const int32_t* indices, int32_t dimensions)
{
    uint8_t* element = view->dataPtr;
    // Strides count bytes, not elements. With strides 40 and 8, the indices 2 and 3 lead to 2 * 40
    // + 3 * 8 = 104 bytes after dataPtr. Indices aren't compared with the sizes, so the caller
    // must keep them in range.
    for (int32_t i = 0; i < dimensions; i++)
        element += indices[i] * view->dimensions[i].stride;
    return element;
}

bool IsContiguousSubArray(const StridedDimension* dimension, int32_t dimensions, int32_t eltSize)
{
    // Works from the innermost dimension outwards, while eltSize grows to the size of the block
    // covered so far. For 3 by 5 elements of 8 bytes the strides must be 40 and 8. The stride is
    // compared even where the size is 1.
    for (int32_t i = dimensions - 1; i >= 0; i--) {
        if (dimension[i].stride != eltSize)
            return false;
        eltSize *= dimension[i].size;
    }
    return true;
}

// Data

int32_t TDSubArrayImp::ShrinkData(void* datum, void* datumEnd, int32_t) const
{
    // The elements belong to another array, so only the record is cleared and nothing is freed.
    ClearMem(datum, DataSizeCore(nullptr));
    return 0;
}

MgErr TDSubArrayImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    MoveBlock(source, destination, DataSizeCore(nullptr));
    return kNoErr;
}

int32_t TDSubArrayImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return datum ? FlatSizeOfStrided(writer, StridedData(*this, datum)) : FlatSizeOfArrayType(writer, *this);
}

bool TDSubArrayImp::IsFlatDataFixedSize() const
{
    return GetCapacity().kind == ArrayCapacity::kFixed && ArrayBlock(*this).td->IsFlatDataFixedSize();
}

void TDSubArrayImp::ReadDatum(JQDataReader* reader, OrNull<void*>) const
{
    DBG_REPORT(kDWarn, "ReadData does not handle subArrays!");
    reader->SetError(kArgErr);
}

void TDSubArrayImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const { WriteStrided(writer, StridedData(*this, datum)); }

MgErr TDSubArrayImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    return ConvertArrayData(*this, source, destinationTD, destination, flags, kDWarn);
}

// References

void TDSubArrayImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRSubArray, TDWSubArray>(this, visitor); }

TDRSubArray::TDRSubArray(int32_t dimensions, const TDR& elementOrNone, OrNull<const char*> label)
{
    TDWSubArray view(label);
    // Zero means success for both setters, and m_td is assigned only then. A missing element skips
    // the second setter and is no failure.
    if (!view.SetNumDims(dimensions) && !(elementOrNone && view.SetEltTD(elementOrNone)))
        m_td = view.CheckIn().GetTDImpPtr();
}

TDRSubArray::TDRSubArray(const TDRArrayBase& source) : TDROfKind(source ? source.Imp()->CopyAs(new TDSubArrayImp) : nullptr) {}

const TDR& GetSubArrayXTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRSubArray(nullptr); });
}
