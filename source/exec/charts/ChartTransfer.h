// Writes the data of charts for panels that are shown on other machines.
#pragma once
#include "exec/charts/StripChart.h"
#include "types/kinds/containers/TDArray.h"

class OutputBuf;

// Returns the type of the array that a chart's ring contains, taken from the type of its record.
// Returns null and reports an error if the entry isn't such a record.
TDRArrayBase ArrayTDRFromHistoryTMI(const DSTM* typeMap, int32_t historyTmi);

struct SentPoints {
    uint32_t points;  // points sent; without a previous x value, points written since the last time
    uint32_t plots;
};
// Writes the new part of the chart's history: the total, the size of each dimension, and the
// points, the oldest first, all big-endian.
// With a previous x value, the new part is what was written after it, as far as the chart still has
// it; *previousXInOut is then updated. If previousXInOut is null, the new part is what the panel on
// this machine hasn't received yet, which then counts as sent. Throws the output's error, and then
// changes neither.
SentPoints GetStripChartHistory(StripChart* chart, const TDR& pointType, OrNull<OutputBuf*> output, OrNull<uint32_t*> previousXInOut);
