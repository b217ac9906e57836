// The histories that a unit keeps for the charts on its panel: rings of the points that were written to them. Compiled
// code owns the records and knows their layout.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DSHeader.h"
#include <optional>

// One ring. Its handle starts with the size of each dimension, the first being the ring's capacity.
struct ChartHistory {
    int32_t total;                   // points written since the last reset: the x value of the newest one
    int32_t filled;                  // points held
    int32_t next;                    // where the next one goes
    UHandle buffer;
};

struct StripChart {
    ChartHistory history;
    int32_t eltSize;                 // of the value that one plot has at a point
    int16_t dims;                    // 2: with several plots, the second dimension counts them
    int16_t dataOffset;              // of the first point in the rings' handles
    ThMutex lock;                    // of this record; may be null
    ChartHistory update;             // what the panel hasn't been told of yet
};
static_assert(sizeof(ChartHistory) == 16 && offsetof(StripChart, dataOffset) == 22 && sizeof(StripChart) == 44);

struct ChartEntry {
    int32_t reserved;
    int32_t tmi;                     // type-map entry: the record's type
    int32_t offset;                  // of the StripChart
};

// The charts of one panel element. The groups of a data space follow each other.
struct ChartGroup {
    int16_t element;
    int16_t count;
    ChartEntry* Entries() { return reinterpret_cast<ChartEntry*>(this + 1); }
    int32_t Size() const { return int32_t(sizeof(ChartGroup)) + count * int32_t(sizeof(ChartEntry)); }
};

// Walks over the groups, and ends early at one that doesn't lie in the data space.
class ChartGroups {
public:
    explicit ChartGroups(DSHeader* header);
    ChartGroup* Next();  // null: that was the last

private:
    DSHeader* m_header;
    int32_t m_left, m_offset;
};

ChartGroup* FindChartGroup(DSHeader* header, int32_t element);  // null: the element has none
StripChart* ChartAt(DSHeader* header, int32_t offset);         // null: it doesn't lie in the data space

// What a chart is called outside of the engine.
struct ChartName {
    int32_t element;
    int32_t chart;                   // of that element's
};
std::optional<ChartName> NameOfChart(DSHeader* header, int32_t offset);  // none, reported: no element has a chart there
