#include "types/kinds/containers/ArrayData.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/DataContent.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>
#include <bit>

// Counting

int32_t AbsBitLength(int32_t value) { return std::bit_width(value < 0 ? 0u - uint32_t(value) : uint32_t(value)); }

// Returns the product of the sizes that sizeAt(dimension) gives. If it is too large, the result is 0 and `overflow` is set.
template <class SizeAt> static int32_t CountElts(int32_t dimensions, OrNull<Bool32*> overflow, SizeAt sizeAt)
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

int32_t NArrayElts(int32_t dimensions, const int32_t* sizes, OrNull<Bool32*> overflow)
{
    return CountElts(dimensions, overflow, [=](int32_t i) { return sizes[i]; });
}

int32_t NSubArrayElts(int32_t dimensions, const StridedDimension* dimension, OrNull<Bool32*> overflow)
{
    return CountElts(dimensions, overflow, [=](int32_t i) { return dimension[i].size; });
}

int32_t NPackedBoolWords(int32_t dimensions, const int32_t* sizes, OrNull<Bool32*> overflow)
{
    return CountElts(dimensions, overflow, [=](int32_t i) {
        return i < dimensions - 1 || sizes[i] < 0 ? sizes[i] : int32_t((uint32_t(sizes[i]) + 15) >> 4);
    });
}

int32_t FixedArrayEltCount(const TDRArrayBase& td, OrNull<Bool32*> overflow)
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

static NeedsInflateProc gNeedsInflateForArrayEltsProc;

void SetNeedsInflateForArrayEltsProc(OrNull<NeedsInflateProc> proc) { gNeedsInflateForArrayEltsProc = proc; }

// For an array only its own declared sizes count, not its elements: a variable array is null by default.
bool TDContainsBoundedOrFixedData(const TDR& tdOrNone)
{
    if (tdOrNone.IsArrayBase())
        return TDRArrayBase(tdOrNone).Imp()->GetCapacity().kind != ArrayCapacity::kVariable;
    return tdOrNone && HoldsBoundedData(*tdOrNone.GetTDImpPtr());
}

bool EltNeedsInflate(const TDR& element)
{
    return TDContainsBoundedOrFixedData(element) || (gNeedsInflateForArrayEltsProc && gNeedsInflateForArrayEltsProc(element));
}

// Resizing

static MgErr SetArraySize(const char* caller, const TDImp* element, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader,
                          ArrayBlock::NewElements made = ArrayBlock::kDefault)
{
    if (!element)
        return kArgErr;
    int32_t overflow = 0;
    const uint32_t oldCount = *array ? NArrayElts(dimensions, reinterpret_cast<int32_t*>(**array), &overflow) : 0;
    if (overflow) {
        DBG_REPORT(kDWarn, caller << ": array too large? nstrt=" << oldCount);
        return kArgErr;
    }
    return ArrayBlock(element, dimensions).Resize(array, oldCount, count, keepHeader, made);
}

MgErr SetArraySizeFromTDPtr(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader,
                            ArrayBlock::NewElements made)
{
    return SetArraySize("SetArraySizeFromTDPtr", td->GetEltTDImpPtr().Get(), dimensions, array, count, keepHeader, made);
}

MgErr SetArraySizeFromTDR(const TDR& nonArrayElement, int32_t dimensions, UHandle* array, uint32_t count, bool keepHeader)
{
    if (nonArrayElement.IsArray()) {
        DBG_REPORT(kDWarn, "SetArraySizeFromTDR: array element cannot be an array");
        return kArgErr;
    }
    return SetArraySize("SetArraySizeFromTDR", nonArrayElement.GetTDImpPtr().Get(), dimensions, array, count, keepHeader);
}

MgErr Set1DArraySizeFromTDR(const TDR& nonArrayElement, UHandle* array, uint32_t count)
{
    const MgErr err = SetArraySizeFromTDR(nonArrayElement, 1, array, count, false);
    if (!err && *array)
        *reinterpret_cast<uint32_t*>(**array) = count;
    return err;
}

MgErr TDRVectorResize(const TDR& nonArrayElement, UHandle* array, OrNull<int32_t**> count) { return Set1DArraySizeFromTDR(nonArrayElement, array,
    count ? **count : 0); }

MgErr SetArraySizes(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, const int32_t* sizes, ArrayBlock::NewElements made)
{
    int32_t overflow;
    const int32_t count = NArrayElts(dimensions, sizes, &overflow);
    if (overflow)
        return kMemErr;
    // An empty array whose sizes aren't all 0 needs a header to store them.
    const bool keepHeader = dimensions > 1 && std::any_of(sizes, sizes + dimensions, std::identity());
    const MgErr err = SetArraySizeFromTDPtr(td, dimensions, array, count, keepHeader, made);
    if (!err && *array)
        MoveBlock(sizes, **array, 4 * dimensions);
    return err;
}

MgErr SetArraySizeFromDims(const TDArrayBaseImp* td, int32_t dimensions, UHandle* array, OrNull<UHandle> sizesOf)
{
    return SetArraySizes(td, dimensions, array, sizesOf ? reinterpret_cast<int32_t*>(*sizesOf) : kNoSizes);
}

// Copies and sizes for compiled code and primitives

MgErr CopyFlatArray(int32_t headerSize, OrNull<UHandle> source, UHandle* destination, int32_t dimensions, int32_t eltSize)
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

int32_t FlatSizeTDR(const TDR& td, OrNull<const void*> datum, int32_t version)
{
    JQDataWriter writer(nullptr, version, GetNonSwappingEndianizer());
    return td.FlatDataSize(&writer, datum);
}
