// The histories that a unit keeps for the charts on its panel: ring buffers of the points that were
// written to the charts. Compiled code owns the records and relies on their layout.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DSHeader.h"
#include <optional>

// One ring buffer. Its handle starts with the size of each dimension; the first of them is the
// capacity.
struct ChartHistory {
    int32_t total;   // points written since the last reset, which is also the x value of the newest point
    int32_t filled;  // points that the ring contains
    int32_t next;    // index for the next point
    UHandle buffer;
};

struct StripChart {
    ChartHistory history;
    int32_t eltSize;      // size of one plot's value at a point
    int16_t dims;         // 2 if there are several plots; the second dimension is then their number
    int16_t dataOffset;   // offset of the first point in the handles of the rings
    ThMutex lock;         // protects this record; may be null
    ChartHistory update;  // points that the panel hasn't received yet
};
static_assert(sizeof(ChartHistory) == 16 && offsetof(StripChart, dataOffset) == 22 && sizeof(StripChart) == 44);

struct ChartEntry {
    int32_t reserved;
    int32_t tmi;     // type-map entry of the StripChart record
    int32_t offset;  // offset of the StripChart in the data space
};

// The charts of one panel element. The groups of a data space lie one after the other.
struct ChartGroup {
    int16_t element;
    int16_t count;
    ChartEntry* Entries() { return reinterpret_cast<ChartEntry*>(this + 1); }
    int32_t Size() const { return int32_t(sizeof(ChartGroup)) + count * int32_t(sizeof(ChartEntry)); }
};

// Iterates over the groups of a data space. Stops early at a group that doesn't lie inside the data
// space.
class ChartGroups {
public:
    explicit ChartGroups(DSHeader* header);
    ChartGroup* Next();  // null after the last group

private:
    DSHeader* m_header;
    int32_t m_left, m_offset;
};

ChartGroup* FindChartGroup(DSHeader* header, int32_t element);  // null if the element has no charts
StripChart* ChartAt(DSHeader* header, int32_t offset);          // null if the offset doesn't lie in the data space

// How code outside the engine identifies a chart.
struct ChartName {
    int32_t element;
    int32_t chart;  // index among that element's charts
};
std::optional<ChartName> NameOfChart(DSHeader* header, int32_t offset);  // empty, and reported, if no element has a chart there
