// Functions with which program code writes to the charts on its panel. Any thread may call them;
// the chart's lock lets only one write at a time. A chart is identified by the offset of its
// StripChart. The functions return kArgErr if the offset lies outside the data space. A count of 0
// writes nothing.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"

class DSTM;

extern "C" {

// Call with init set before all other functions, and with init 0 after them.
MgErr InitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init);

// These functions also receive the unit, the element and the chart's index, which identify the
// chart for panels that show it. uidOrNone is the chart's object in the panel, or 0.
MgErr WriteVectStripChartHistoryDataUID(DSHeader* header, const void* points, int32_t count, int32_t chartOffset, int32_t uidOrNone,
                                        OrNull<Gexon*> unit, int32_t element, int32_t chartIndex);
MgErr WriteNonFlatVectChartHistoryData(DSHeader* header, const void* waveforms, int32_t count, int32_t chartOffset, const DSTM* typeMap,
                                       int32_t tmi, OrNull<Gexon*> unit, int32_t element, int32_t elementsChart);
// Writes whole lines, see ChartLines. Without a type map the points are plain bytes.
MgErr Write2DStripChartHistoryData(DSHeader* header, const UHandle* lines, int32_t unused, int32_t chartOffset, OrNull<const DSTM*> typeMap,
                                   int32_t tmi, Bool32 isOneLine, OrNull<Gexon*> unit, int32_t element, int32_t elementsChart);

}
