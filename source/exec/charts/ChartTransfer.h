// Charts on their way to a panel that is shown elsewhere.
#pragma once
#include "exec/charts/StripChart.h"
#include "types/kinds/containers/TDArray.h"

class OutputBuf;

// The array that a ring of the chart is, from the type of its record. Null, reported: it is no such record.
TDRArrayBase ArrayTDRFromHistoryTMI(const DSTM* typeMap, int32_t historyTmi);

struct SentPoints {
    uint32_t points;  // with a previous x value those sent, else how many were written since the last time
    uint32_t plots;
};
// Writes what is new: the chart's total, the size of each dimension, and the points, the oldest first, all big-endian.
// With a previous x value that is what came after it, as far as the chart still has it, and the value moves on. Without
// one it is what the panel here hasn't been told of, which is forgotten. Throws the output's error; nothing has moved on.
SentPoints GetStripChartHistory(StripChart* chart, const TDR& pointType, OrNull<OutputBuf*> output, OrNull<uint32_t*> previousXInOut);
