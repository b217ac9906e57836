// The places in memory that receive the values of channels. All channels of a call are read at once; afterwards, numbers of
// another type are converted. All functions here throw, and need the module.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "services/vantrel/ArrayData.h"

// The part of one channel.
struct VantrelReadTarget {
    // Throws kVntOtherTypeErr if the stored values can't be converted to elements.
    VantrelReadTarget(VntObject object, void* destination, uint32_t count, const TDR& element, VntStoredType storedType);
    void Convert() const;  // call after reading

    int32_t object;
    uint8_t* destination;
    uint8_t* place;  // where the module writes the values: the destination, or a buffer if they have another type
    uint32_t count;
    TDR element;
    int32_t storedType;
    AutoDSPtr<uint8_t*> buffer;  // contains `place`; null if that is in the destination

private:
    void Spread() const;
};

class VantrelReadTargets {
public:
    // Reads the range's values of a channel into at most maxCount elements, and clears the remaining elements. Strings are
    // read at once, other values by Read.
    void Add(VntFile file, VntObject object, const VantrelRange& range, void* destination, uint32_t maxCount, const TDR& element);
    void Read(VntFile file, const VantrelRange& range);  // reads the values of all targets, and removes the targets

private:
    std::vector<VantrelReadTarget> m_targets;
};

// Reads all values in the range from one channel into a one-dimensional array.
void ReadVantrelChannel(VntFile file, VntObject object, const TDRArray& type, void* array, const VantrelRange& range, VantrelReadTargets* targets,
                        bool* isEndInOut);
// Reads several channels into a table, one row for each. Rows have the length of the longest.
void ReadVantrelRows(VntFile file, const std::vector<int32_t>& channels, const TDRArray& type, void* array, const VantrelRange& range,
                     VantrelReadTargets* targets, bool* isEndInOut);
