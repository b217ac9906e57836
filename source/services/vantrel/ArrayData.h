// The arrays of programs, as the module gets and fills them, and the channels whose values they hold. Everything here throws.
#pragma once
#include "services/vantrel/Routines.h"
#include "types/kinds/containers/StridedData.h"
#include <optional>
#include <vector>

// Which values of a channel a program wants.
struct VantrelRange {
    VantrelRange(OrNull<const uint64_t*> offsetOrNull,
                 OrNull<const uint64_t*> countOrNull) : offset(offsetOrNull ? *offsetOrNull : 0), count(countOrNull) {}

    uint64_t offset;
    const uint64_t* count;  // null: all
};

std::vector<int32_t> ListVantrelObjects(VntFile file);   // in the file's buffer
std::vector<int32_t> ListVantrelChannels(VntFile file);
uint64_t CountVantrelValues(VntFile file, VntObject object, const VantrelRange& range);  // those that are there
int32_t VantrelStoredType(VntFile file, VntObject object);
// isEnd stays true only if no value lies behind those of the range. Without a count the module knows best.
void IsVantrelEndOfData(bool* isEndInOut, const VantrelRange& range, VntFile file, VntObject object);

// An array to be written, with one or two dimensions where the caller allows no more. A view whose elements lie apart is copied.
class VantrelInput {
public:
    VantrelInput(const TDR& arrayType, const void* array, uint32_t maxDimCount = 2);  // kVntDimensionsErr, kVntChannelTypeErr
    ~VantrelInput();
    VantrelInput(const VantrelInput&) = delete;
    VantrelInput& operator=(const VantrelInput&) = delete;

    TDR Element() const { return TDR(m_data->element); }
    bool IsTable() const { return m_data->numDims == 2; }
    bool IsCopy() const { return m_copy; }
    uint32_t Count() const { return m_data->CountFrom(0); }
    uint32_t Rows() const { return m_data->dims[0].size > 0 ? m_data->dims[0].size : 0; }  // of a table; they may be empty
    uint32_t Columns() const { return Count() ? m_data->dims[1].size : 0; }
    uint32_t Stride() const { return m_data->dims[0].stride; }  // of a table's rows, of other elements
    const uint8_t* At(uint32_t index) const { return m_data->data + index * Stride(); }

private:
    TDRArray m_type;
    UHandle m_copy = nullptr;
    std::optional<StridedData> m_data;
};

// The array gets so many elements, and its first one is the answer: null without any. Strings and waveforms are new ones; numbers
// keep the former values. kVntTooLargeErr: the array would have 4 GB.
void* ResizeVantrelOutput(void* array, const TDRArray& type, uint64_t count);
void* ResizeVantrelOutput2D(void* array, const TDRArray& type, uint64_t rowCount, uint64_t columnCount);
template <class T> T* ResizeVantrelOutput(void* array, const TDRArray& type, uint64_t count) { return static_cast<T*>(ResizeVantrelOutput(array, type, count)); }

void ReadVantrelStrings(VntFile file, VntObject object, uint64_t firstIndex, uint32_t count, LStrHandle* to);
