#include "types/kinds/containers/ArrayData.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/texts/TDStringBase.h"
#include "types/kinds/numbers/TDVoid.h"
#include <algorithm>
#include <bit>

// Counting

int32_t AbsBitLength(int32_t value) { return std::bit_width(value < 0 ? 0u - uint32_t(value) : uint32_t(value)); }

// The product of the sizes that sizeAt gives.
template <class SizeAt> static int32_t CountElts(int32_t dimensions, int32_t* overflow, SizeAt sizeAt)
{
    constexpr int32_t kMaxBits = 30;
    int32_t count = 1;
    bool tooMany = false;
    for (int32_t i = 0; i < dimensions && count; i++) {
        const int32_t size = sizeAt(i);
        tooMany |= size < 0 || (count > 1 ? AbsBitLength(count) : 0) + AbsBitLength(size) > kMaxBits;
        if (!tooMany || !size)
            count *= size;
    }
    tooMany &= count != 0;
    if (overflow)
        *overflow = tooMany;
    return tooMany ? 0 : count;
}

int32_t NArrayElts(int32_t dimensions, const int32_t* sizes, int32_t* overflow)
{
    return CountElts(dimensions, overflow, [=](int32_t i) { return sizes[i]; });
}

int32_t NSubArrayElts(int32_t dimensions, const void* dimension, int32_t* overflow)
{
    return CountElts(dimensions, overflow, [=](int32_t i) { return static_cast<const StridedDimension*>(dimension)[i].size; });
}

int32_t NPackedBoolWords(int32_t dimensions, const int32_t* sizes, int32_t* overflow)
{
    return CountElts(dimensions, overflow, [=](int32_t i) {
        return i < dimensions - 1 || sizes[i] < 0 ? sizes[i] : int32_t((uint32_t(sizes[i]) + 15) >> 4);
    });
}

ArrayCapacity TDArrayBaseImp::GetCapacity() const
{
    if (std::ranges::count(m_dims, kVariableSize))
        return {ArrayCapacity::kVariable};
    int32_t overflow;
    const int32_t count = CountElts(NumDims(), &overflow, [this](int32_t i) { return DeclaredCapacity(m_dims[i]); });
    if (overflow)
        return {ArrayCapacity::kTooLarge};
    return {count && std::ranges::all_of(m_dims, IsFixedSize) ? ArrayCapacity::kFixed : ArrayCapacity::kBounded, count};
}

int32_t FixedArrayEltCount(const TDRArrayBase& td, int32_t* overflow)
{
    if (!td)
        DBG_REPORT(kDWarn, "This is not an array type!");
    const ArrayCapacity capacity = td ? td.Imp()->GetCapacity() : ArrayCapacity{ArrayCapacity::kVariable};
    if (overflow)
        *overflow = capacity.kind == ArrayCapacity::kTooLarge;
    return capacity.kind == ArrayCapacity::kFixed ? capacity.count : 0;
}

int32_t TDRNumDims(const TDR& td) { return TDRArrayBase(td).GetNumDims(); }

// Reaching elements

EltLayout::EltLayout(const TDImp* element, int32_t dimensions)
    : td(element ? element : GetVoidTD().GetTDImpPtr().Get()), offset(td->AlignDatumCore(4 * dimensions, nullptr)),
      size(td->DataSizeCore(nullptr)), holdHandles(td->DataShape(kShapeHoldsHandles))
{
}

bool EltLayout::HasRoomFor(UHandle array, uint32_t count) const
{
    if (!array)
        return count == 0;
    const uint32_t blockSize = DSGetHandleSize(array);
    return blockSize >= offset && (size == 0 || (blockSize - offset) / size == count);
}

void* TDRArray::GetFirstEltPtr(UHandle array, ITargetPlatformAlignment* target) const
{
    return m_td && array ? *array + GetEltTD().AlignDatum(4 * GetNumDims(), target) : nullptr;
}

int32_t GetDimStride(const TDR& arrayTD, const uint8_t* block, uint32_t dimension)
{
    const TDRArrayBase td(arrayTD);
    int32_t stride = td.GetEltTD().DataSize();
    for (uint32_t i = dimension + 1; i < td.GetNumDims(); i++)
        stride *= GetDimensionSize(block, i);
    return stride;
}

int32_t GetEltOffset(const TDR& arrayTD, UHandle array, const int32_t* indices)
{
    int32_t offset = 0;
    for (int32_t i = 0; i < TDRNumDims(arrayTD); i++)
        offset += indices[i] * GetDimStride(arrayTD, *array, i);
    return offset;
}

uint8_t* GetEltPtr(const TDR& arrayTD, UHandle array, const int32_t* indices)
{
    return static_cast<uint8_t*>(TDRArray(arrayTD).GetFirstEltPtr(array)) + GetEltOffset(arrayTD, array, indices);
}

// The default value of new elements

static bool (*gNeedsInflateForArrayEltsProc)(const TDR& element);

void SetNeedsInflateForArrayEltsProc(bool (*proc)(const TDR& element)) { gNeedsInflateForArrayEltsProc = proc; }

static TDTraverseValue TDContainsBoundedOrFixed(const TDR& td, void*)
{
    if (td.IsStringBase() && !td.IsPath())
        return TDRStringBase(td).GetSize() != kVariableSize;
    return td.IsArrayBase() && TDRArrayBase(td).Imp()->GetCapacity().kind != ArrayCapacity::kVariable;
}

bool TDContainsBoundedOrFixedData(const TDR& td)
{
    const bool intoElements = td.IsClust() || td.IsRepeatedBlock();
    return td.Traverse(TDContainsBoundedOrFixed, nullptr, intoElements ? TDRShouldRecurse_Always : TDRShouldRecurse_Never);
}

bool EltNeedsInflate(const TDR& element)
{
    return TDContainsBoundedOrFixedData(element) || (gNeedsInflateForArrayEltsProc && gNeedsInflateForArrayEltsProc(element));
}

// Resizing

static MgErr CutElts(const EltLayout& elts, UHandle array, uint32_t oldCount, uint32_t count, bool keepHeader)
{
    for (uint32_t i = count; elts.holdHandles && i < oldCount; i++)
        elts.td->DeflateData(elts.At(array, i), elts.At(array, i + 1), true);
    if (!count && !keepHeader)
        ClearMem(*array, elts.offset);
    return DSSetHandleSize(array, elts.BlockSize(count));
}

static MgErr AddElts(const EltLayout& elts, UHandle* array, uint32_t oldCount, uint32_t count)
{
    if (*array) {
        if (const MgErr err = DSSetHandleSize(*array, elts.BlockSize(count)))
            return err;
        ClearMem(elts.At(*array, oldCount), (count - oldCount) * elts.size);
    } else if (!(*array = DSNewHClr(elts.BlockSize(count)))) {
        return kMemErr;
    }
    if (!EltNeedsInflate(TDR(elts.td)))
        return kNoErr;
    MgErr err = kNoErr;
    for (uint32_t i = oldCount; i < count && !err; i++)
        err = elts.td->InflateDefData(elts.At(*array, i), false, true);
    if (err)
        (void)CutElts(elts, *array, count, oldCount, true);  // the first error counts
    return err;
}

static MgErr SetArraySize(const char* caller, const TDImp* element, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader)
{
    if (!element)
        return kArgErr;
    int32_t overflow = 0;
    const uint32_t oldCount = *array ? NArrayElts(dimensions, reinterpret_cast<int32_t*>(**array), &overflow) : 0;
    if (overflow) {
        DBG_REPORT(kDWarn, caller << ": array too large? nstrt=" << oldCount);
        return kArgErr;
    }
    const EltLayout elts(element, dimensions);
    if (!elts.Fits(count))
        return kMemErr;
    if (count == oldCount && (*array || !keepHeader))
        return kNoErr;
    return *array && count < oldCount ? CutElts(elts, *array, oldCount, count, keepHeader) : AddElts(elts, array, oldCount, count);
}

MgErr SetArraySizeFromTDPtr(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, uint32_t count, int32_t keepHeader)
{
    return SetArraySize("SetArraySizeFromTDPtr", td->GetEltTDImpPtr().Get(), dimensions, array, count, keepHeader);
}

MgErr SetArraySizeFromTDR(const TDR& element, int32_t dimensions, UHandle* array, uint32_t count, int32_t keepHeader)
{
    if (element.IsArray()) {
        DBG_REPORT(kDWarn, "SetArraySizeFromTDR: array element cannot be an array");
        return kArgErr;
    }
    return SetArraySize("SetArraySizeFromTDR", element.GetTDImpPtr().Get(), dimensions, array, count, keepHeader);
}

MgErr TDRArray::SetArraySize(UHandle* array, uint32_t count) const
{
    return m_td ? SetArraySizeFromTDPtr(Imp(), GetNumDims(), array, count, false) : kFailureErr;
}

MgErr Set1DArraySizeFromTDR(const TDR& element, UHandle* array, uint32_t count)
{
    const MgErr err = SetArraySizeFromTDR(element, 1, array, count, false);
    if (!err && *array)
        *reinterpret_cast<uint32_t*>(**array) = count;
    return err;
}

MgErr TDRVectorResize(const TDR& element, UHandle* array, int32_t** count) { return Set1DArraySizeFromTDR(element, array, count ? **count : 0); }

MgErr SetArraySizes(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, const int32_t* sizes)
{
    int32_t overflow;
    const int32_t count = NArrayElts(dimensions, sizes, &overflow);
    if (overflow)
        return kMemErr;
    // An empty array with sizes needs a place for them.
    const bool keepHeader = dimensions > 1 && std::any_of(sizes, sizes + dimensions, std::identity());
    const MgErr err = SetArraySizeFromTDPtr(td, dimensions, array, count, keepHeader);
    if (!err && *array)
        MoveBlock(sizes, **array, 4 * dimensions);
    return err;
}

MgErr SetArraySizeFromDims(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, UHandle sizesOf)
{
    return SetArraySizes(td, dimensions, array, sizesOf ? reinterpret_cast<int32_t*>(*sizesOf) : kNoSizes);
}

// Copies and sizes for compiled code and primitives

MgErr CopyFlatArray(int32_t headerSize, UHandle source, UHandle* destination, int32_t dimensions, int32_t eltSize)
{
    if (!destination)
        return kArgErr;
    if (!source)
        return DSDisposeHandle(std::exchange(*destination, nullptr));
    int32_t overflow;
    const uint32_t count = NArrayElts(dimensions, reinterpret_cast<int32_t*>(*source), &overflow);
    if (overflow || (eltSize && count >= 0x40000000u / eltSize))
        return kMemErr;
    const uint32_t size = headerSize + count * eltSize;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(destination, size))
        return err;
    MoveBlock(*source, **destination, size);
    return kNoErr;
}

int32_t FlatSizeTDR(const TDR& td, const void* datum, int32_t version)
{
    JQDataWriter writer(nullptr, version, GetNonSwappingEndianizer());
    return td.FlatDataSize(&writer, datum);
}
