// Describes the elements of an array or of a view in one way, so that flattening and copying work on both. Each
// dimension has a stride, the distance between its elements.
#pragma once
#include "core/DebugStream.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDSubArray.h"

struct StridedData {
    // Accepts the type and datum of an array or a view. Without a datum there are no elements.
    StridedData(const TDArrayBaseImp& td, OrNull<const void*> datum);

    int32_t CountFrom(int32_t dimension) const { return NSubArrayElts(numDims - dimension, dims + dimension, nullptr); }
    // Check this before visiting each element: there may be a billion elements without data.
    bool HasElementData() const { return element->DataSizeCore(nullptr) != 0; }
    // Returns the first dimension from which the elements lie in blocks without gaps.
    int32_t DenseFrom() const;

    const TDImp* element;
    uint8_t* data = nullptr;  // the first element; null if there are none
    int32_t numDims;
    StridedDimension dims[kMaxDimensions];  // only the first numDims are used; the outermost dimension comes first
};

// A flattened array consists of the sizes of its dimensions, followed by the elements. Writing and reading stop at
// the first error.
void WriteStrided(JQDataWriter* writer, const StridedData& from);
// Reads the elements of an array that was written with these sizes. Elements without a place in the destination are
// skipped. Missing ones get their default value, which all elements already have if `isNew` is true.
[[nodiscard]] MgErr ReadStrided(JQDataReader* reader, const int32_t* sizes, const StridedData& to, bool isNew);
int32_t FlatSizeOfStrided(JQDataWriter* writer, const StridedData& from);
// Returns whether all elements take the same number of bytes when flattened. Elements with handles don't: a released
// string takes fewer bytes than the fixed length of its type.
bool HasOneFlatSize(const TDImp& element);
// Returns the size of the default value, or -1 if an array of the type would be too large.
int32_t FlatSizeOfArrayType(JQDataWriter* writer, const TDArrayBaseImp& td);
// Returns whether this version packs booleans, 16 to a word. Each row starts a new word.
template <class Stream> bool PacksBooleans(Stream* stream, const TDImp* element)
{
    return stream->GetVersion() <= kLastBooleanU16Version && element->IsBool();
}

// Copies the elements and converts them if the types differ. Elements that only the destination has get their default
// value.
[[nodiscard]] MgErr CopyStrided(const StridedData& from, const StridedData& to, ConvertFlags flags);
// Implements CopyDataConvertCore for arrays and views; the destination may be either. Conversions that are refused
// are reported with this severity.
[[nodiscard]] MgErr ConvertArrayData(const TDArrayBaseImp& td, OrNull<const void*> source, const TDImp* destinationTD, void* destination,
                                     ConvertFlags flags, _DebugOutputLevel severity);
