// How program code writes to the charts on its panel. Any thread; the chart's lock lets one in at a time. The chart is
// the offset of its StripChart; one outside the data space: kArgErr. A count of 0 writes nothing.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"

class DSTM;

extern "C" {

// Before and after all others.
MgErr InitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init);

// Each tells by unit, element and index which chart is meant, for whoever shows it. Uid: its object in the panel; 0: none.
MgErr WriteVectStripChartHistoryDataUID(DSHeader* header, const void* points, int32_t count, int32_t chartOffset, int32_t uidOrNone,
                                        OrNull<Gexon*> unit, int32_t element, int32_t chartIndex);
MgErr WriteNonFlatVectChartHistoryData(DSHeader* header, const void* waveforms, int32_t count, int32_t chartOffset, OrNull<const DSTM*> typeMap,
                                       int32_t tmi, OrNull<Gexon*> unit, int32_t element, int32_t elementsChart);
// Whole lines, see ChartLines. Without a type map the points are plain bytes.
MgErr Write2DStripChartHistoryData(DSHeader* header, const UHandle* lines, int32_t unused, int32_t chartOffset, OrNull<const DSTM*> typeMap,
                                   int32_t tmi, Bool32 isOneLine, OrNull<Gexon*> unit, int32_t element, int32_t elementsChart);

}
