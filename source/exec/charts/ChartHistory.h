// Writes points into the ring buffers of charts. Callers must hold the chart's lock.
//
// A ring with capacity 0 stores nothing. When a ring is full, new points replace the oldest ones.
#pragma once
#include "components/Forward.h"
#include "exec/charts/StripChart.h"
#include "platform/OutsideApi.h"

class TDR;

// Identifies the chart for panels that show it.
struct ChartPlace {
    void* heap = nullptr;   // the panel's heap; null if no panel is open on this machine
    int32_t object = 0;     // object in that heap; 0: none
    Gexon* unit = nullptr;  // null: the chart isn't shown
    int32_t element = 0, chart = 0;
    // The ring from which panels read, if points are written to another one. A new history begins
    // in both rings at the same time.
    ChartHistory* shown = nullptr;
};

void ResetChartHistory(ChartHistory* history, const ChartPlace& place);

// Writes plain points, from any memory.
MgErr WriteChartHistory(int32_t eltSize, int32_t dataOffset, const void* points, int32_t count, ChartHistory* history, const ChartPlace& place);

// Appends waveforms, except empty ones. A waveform that starts before the end of the newest one in
// the ring begins a new history. Returns the error of the first waveform that couldn't be copied;
// those before it have been written.
MgErr NonFlatChartHistoryAppend(int32_t eltSize, int32_t dataOffset, const void* waveforms, int32_t count, ChartHistory* history,
                                const TDR& type, const ChartPlace& place);

// Whole lines of points, as in intensity charts. A line with a different number of points begins a
// new history.
struct ChartLines {
    const UHandle* source;  // an array of lines; if isOneLine is set, an array of waveforms
    bool isOneLine = false;
    const TDR* type = nullptr;  // type of the waveforms; null: the points are plain bytes
};
// Returns kArgErr for one line without a type, kMemErr, or the error of copying a waveform. After
// an error the history is unchanged.
MgErr SpectroAccum(int32_t eltSize, int32_t dataOffset, const ChartLines& lines, ChartHistory* history, const ChartPlace& place);

// Copies what was written since the last call to the ring from which panels read. Points that the
// chart's own ring has lost meanwhile are still counted. Returns the first error; the points
// concerned are lost then.
MgErr UpdateChartHistory(StripChart* chart, const TDR& pointType, const ChartPlace& place);

// Returns the type of a chart's points, taken from the type of its record.
CPP_API void GetChartHistoryEltTD(int32_t* index, const DSTM* typeMap, int32_t historyTmi, OrNull<TDR*> type);
