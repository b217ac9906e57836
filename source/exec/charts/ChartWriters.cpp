#include "exec/charts/ChartWriters.h"
#include "components/IEditor.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "core/JQExcept.h"
#include "exec/charts/ChartHistory.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDMeasureData.h"

MgErr InitDisposeProtectedStripChartRec(DSHeader* header, int32_t offset, Bool32 init)
{
    StripChart* const chart = ChartAt(header, offset);
    if (!chart)
        return kArgErr;
    if (!init)
        ThMutexDestroy(std::exchange(chart->lock, nullptr));
    else if (const MgErr err = ThMutexCreate(&chart->lock, "stripChart"))
        return err;
    Component<IRTProtocol>::Get().HJQInitDisposeProtectedStripChartRec(header, offset, init);
    Component<IRemotePanel>::Get().FPPInitDisposeProtectedStripChartRec(header, offset, init);
    return kNoErr;
}

// Appends to the points that the panel hasn't been told of yet, under the chart's lock.
template <class Append> static MgErr WriteLocked(DSHeader* header, int32_t offset, Append append)
{
    StripChart* const chart = ChartAt(header, offset);
    if (!chart)
        return kArgErr;
    const ThMutexHolder holder(chart->lock);
    return CodeOf([&] { return append(*chart); });
}

MgErr WriteVectStripChartHistoryDataUID(DSHeader* header, const void* points, int32_t count, int32_t offset, int32_t uidOrNone, OrNull<Gexon*> unit,
                                        int32_t element, int32_t chartIndex)
{
    if (count == 0)
        return kNoErr;
    void* const heap = Component<IEditor>::Get().DSFPHeap(header);
    const int32_t object = uidOrNone ? Component<IEditor>::Get().HeapUIDToObjID(heap, uidOrNone) : 0;
    return WriteLocked(header, offset, [&](StripChart& chart) {
        return WriteChartHistory(chart.eltSize, chart.dataOffset, points, count, &chart.update, {heap, object, unit, element, chartIndex, &chart.history});
    });
}

MgErr WriteNonFlatVectChartHistoryData(DSHeader* header, const void* waveforms, int32_t count, int32_t offset, const DSTM* typeMap,
                                       int32_t tmi, OrNull<Gexon*> unit, int32_t element, int32_t elementsChart)
{
    if (count == 0)
        return kNoErr;
    if (!typeMap)
        return kArgErr;
    const TDR type = typeMap->GetTME(tmi).GetTD();
    return WriteLocked(header, offset, [&](StripChart& chart) {
        return NonFlatChartHistoryAppend(chart.eltSize, chart.dataOffset, waveforms, count, &chart.update, type,
                                         {nullptr, 0, unit, element, elementsChart, &chart.history});
    });
}

MgErr Write2DStripChartHistoryData(DSHeader* header, const UHandle* lines, int32_t, int32_t offset, OrNull<const DSTM*> typeMap, int32_t tmi,
                                   Bool32 isOneLine, OrNull<Gexon*> unit, int32_t element, int32_t elementsChart)
{
    TDR type = typeMap ? typeMap->GetTME(tmi).GetTD() : TDR();
    if (type.IsExpressDynamic())
        type = TDRArrayBase(SignalsTD(type)).GetEltTD();
    return WriteLocked(header, offset, [&](StripChart& chart) {
        return SpectroAccum(chart.eltSize, chart.dataOffset, {lines, isOneLine != 0, type ? &type : nullptr}, &chart.update,
                            {nullptr, 0, unit, element, elementsChart, &chart.history});
    });
}
