// The elements of an array or of a view, as walks through their dimensions see them: flattening and copying take
// either. Every element lies its strides away from the first one.
#pragma once
#include "core/DebugStream.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDSubArray.h"

struct StridedData {
    StridedData(const TDArrayBaseImp& td, OrNull<const void*> datum);  // of an array or of a view; null: no elements

    int32_t CountFrom(int32_t dimension) const { return NSubArrayElts(numDims - dimension, dims + dimension, nullptr); }
    // There may be a billion elements that have no data: nobody should look at each.
    bool HasElementData() const { return element->DataSizeCore(nullptr) != 0; }
    int32_t DenseFrom() const;  // from which dimension on the elements lie in blocks without gaps

    const TDImp* element;
    uint8_t* data = nullptr;  // the first element; null: none
    int32_t numDims;
    StridedDimension dims[kMaxDimensions];  // numDims of them, outermost first
};

// Flattened, an array is the sizes of its dimensions and then its elements. Each stops at the first error.
void WriteStrided(JQDataWriter* writer, const StridedData& from);
// Elements of an array with these sizes. What has no place is passed over, what is missing gets its default value, which all have in a new array.
[[nodiscard]] MgErr ReadStrided(JQDataReader* reader, const int32_t* sizes, const StridedData& to, bool isNew);
int32_t FlatSizeOfStrided(JQDataWriter* writer, const StridedData& from);
// Whether elements take as many bytes whatever their data are. A released text takes fewer than the exact length of its type.
bool HasOneFlatSize(const TDImp& element);
int32_t FlatSizeOfArrayType(JQDataWriter* writer, const TDArrayBaseImp& td);  // without data; -1: unknown
// Old versions pack booleans, 16 to a word; each row starts a new one.
template <class Stream> bool PacksBooleans(Stream* stream, const TDImp* element)
{
    return stream->GetVersion() <= kLastBooleanU16Version && element->IsBool();
}

// Converts where the types differ. Elements that only the destination has get their default value.
[[nodiscard]] MgErr CopyStrided(const StridedData& from, const StridedData& to, ConvertFlags flags);
// The CopyDataConvertCore of arrays and views: into either of them. Refusals are reported with the severity.
[[nodiscard]] MgErr ConvertArrayData(const TDArrayBaseImp& td, OrNull<const void*> source, const TDImp* destinationTD, void* destination,
                                     ConvertFlags flags, _DebugOutputLevel severity);
