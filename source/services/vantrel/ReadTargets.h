// Where the values of channels go. All channels of a call are read at once, and numbers of another type are converted then.
// Everything here throws, and needs the module.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "services/vantrel/ArrayData.h"

// One channel's share.
struct VantrelReadTarget {
    // kVntOtherTypeErr: the stored values don't become elements.
    VantrelReadTarget(VntObject object, void* destination, uint32_t count, const TDR& element, VntStoredType storedType);
    void Convert() const;  // once the values have come

    int32_t object;
    uint8_t* destination;
    uint8_t* place;  // where the module writes them: the destination unless they have another type
    uint32_t count;
    TDR element;
    int32_t storedType;
    AutoDSPtr<uint8_t*> buffer;  // that has the place; null: it is in the destination

private:
    void Spread() const;
};

class VantrelReadTargets {
public:
    // The range's values of a channel go to so many elements, strings at once. What is left of the room is cleared.
    void Add(VntFile file, VntObject object, const VantrelRange& range, void* destination, uint32_t maxCount, const TDR& element);
    void Read(VntFile file, const VantrelRange& range);  // the rest; then there are no targets any more

private:
    std::vector<VantrelReadTarget> m_targets;
};

// All the range's values of one channel, into an array with one dimension.
void ReadVantrelChannel(VntFile file, VntObject object, const TDRArray& type, void* array, const VantrelRange& range, VantrelReadTargets* targets,
                        bool* isEndInOut);
// Of several: a row for each, as long as the longest.
void ReadVantrelRows(VntFile file, const std::vector<int32_t>& channels, const TDRArray& type, void* array, const VantrelRange& range,
                     VantrelReadTargets* targets, bool* isEndInOut);
