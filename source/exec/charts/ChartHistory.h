// What writes points into the rings of charts. Callers hold the chart's lock.
//
// A ring without capacity takes nothing. When it is full, the oldest points go.
#pragma once
#include "components/Forward.h"
#include "exec/charts/StripChart.h"
#include "platform/OutsideApi.h"

class TDR;

// Which chart it is, for those who show it.
struct ChartPlace {
    void* heap = nullptr;     // of the panel; null: none is open here
    int32_t object = 0;       // in that heap; 0: none
    Gexon* unit = nullptr;  // null: nobody shows the chart
    int32_t element = 0, chart = 0;
    ChartHistory* shown = nullptr;  // the ring that panels are served from, when another one is written to: both begin anew together
};

void ResetChartHistory(ChartHistory* history, const ChartPlace& place);

// Plain points, from any memory.
MgErr WriteChartHistory(int32_t eltSize, int32_t dataOffset, const void* points, int32_t count, ChartHistory* history, const ChartPlace& place);

// Waveforms, without the empty ones. One that starts before the newest in the ring has ended begins a new history.
// The error of the first that could not be copied: those before it are in the ring.
MgErr NonFlatChartHistoryAppend(int32_t eltSize, int32_t dataOffset, const void* waveforms, int32_t count, ChartHistory* history,
                                const TDR& type, const ChartPlace& place);

// Whole lines of points, as intensity charts have them. Another number of points in a line begins a new history.
struct ChartLines {
    const UHandle* source;    // an array of lines; or, as one line, an array of waveforms
    bool isOneLine = false;
    const TDR* type = nullptr;  // of waveforms; null: the points are plain bytes
};
// kArgErr: one line without a type; kMemErr; or what the copy of a waveform gave. The history stays as it was then.
MgErr SpectroAccum(int32_t eltSize, int32_t dataOffset, const ChartLines& lines, ChartHistory* history, const ChartPlace& place);

// What has been written since the last time goes on to the ring that panels are served from. Points that the first one has lost
// meanwhile count all the same. The first error; the points are gone then.
MgErr UpdateChartHistory(StripChart* chart, const TDR& pointType, const ChartPlace& place);

// The type of a chart's points, from that of its record.
OUTSIDE_API void GetChartHistoryEltTD(int32_t* index, const DSTM* typeMap, int32_t historyTmi, OrNull<TDR*> type);
