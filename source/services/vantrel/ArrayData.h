// Reads and writes the arrays of programs, and the values of the channels in a streaming data file. All functions here
// throw.
#pragma once
#include "services/vantrel/Routines.h"
#include "types/kinds/containers/StridedData.h"
#include <optional>
#include <vector>

// The part of a channel's values that a program asks for.
struct VantrelRange {
    VantrelRange(OrNull<const uint64_t*> offsetOrNull,
                 OrNull<const uint64_t*> countOrNull) : offset(offsetOrNull ? *offsetOrNull : 0), count(countOrNull) {}

    uint64_t offset;
    const uint64_t* count;  // null: all values from the offset on
};

std::vector<int32_t> ListVantrelObjects(VntFile file);   // the objects in the file's buffer
std::vector<int32_t> ListVantrelChannels(VntFile file);
uint64_t CountVantrelValues(VntFile file, VntObject object, const VantrelRange& range);  // counts only values that exist
int32_t VantrelStoredType(VntFile file, VntObject object);
// Clears *isEndInOut if the channel has values after the range. Without a count in the range, *isEndInOut is unchanged.
void IsVantrelEndOfData(bool* isEndInOut, const VantrelRange& range, VntFile file, VntObject object);

// An array that a program writes to a file. It may have at most maxDimCount dimensions. If its elements aren't contiguous in
// memory, they are copied.
class VantrelInput {
public:
    VantrelInput(const TDR& arrayType, const void* array, uint32_t maxDimCount = 2);  // throws kVntDimensionsErr, kVntChannelTypeErr
    ~VantrelInput();
    VantrelInput(const VantrelInput&) = delete;
    VantrelInput& operator=(const VantrelInput&) = delete;

    TDR Element() const { return TDR(m_data->element); }
    bool IsTable() const { return m_data->numDims == 2; }
    bool IsCopy() const { return m_copy; }
    uint32_t Count() const { return m_data->CountFrom(0); }
    uint32_t Rows() const { return m_data->dims[0].size > 0 ? m_data->dims[0].size : 0; }  // of a table; rows may be empty
    uint32_t Columns() const { return Count() ? m_data->dims[1].size : 0; }
    uint32_t Stride() const { return m_data->dims[0].stride; }  // in bytes: from row to row of a table, else from element to element
    const uint8_t* At(uint32_t index) const { return m_data->data + index * Stride(); }

private:
    TDRArray m_type;
    UHandle m_copy = nullptr;
    std::optional<StridedData> m_data;
};

// Resizes the array to `count` elements and returns the first one, or null if count is 0. Strings and waveforms are created
// anew; numbers keep their old values. Throws kVntTooLargeErr if the array would reach 4 GB.
void* ResizeVantrelOutput(void* array, const TDRArray& type, uint64_t count);
void* ResizeVantrelOutput2D(void* array, const TDRArray& type, uint64_t rowCount, uint64_t columnCount);
template <class T> T* ResizeVantrelOutput(void* array, const TDRArray& type, uint64_t count) { return static_cast<T*>(ResizeVantrelOutput(array, type, count)); }

void ReadVantrelStrings(VntFile file, VntObject object, uint64_t firstIndex, uint32_t count, LStrHandle* to);
