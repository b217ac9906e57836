#include "exec/charts/ChartTransfer.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/FlatString.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include <algorithm>

TDRArrayBase ArrayTDRFromHistoryTMI(const DSTM* typeMap, int32_t historyTmi)
{
    constexpr uint32_t kRecord = 0, kBuffer = 3;
    const TDRCluster record(TDRCluster(typeMap->GetTME(historyTmi).GetTD()).GetEltTD(kRecord));
    if (!record) {
        DBG_REPORT(kDWarn, "ArrayTDRFromHistoryTMI: Incorrect assumption about cluster structure");
        return TDRArrayBase();
    }
    const TDRArrayBase array(record.GetEltTD(kBuffer));
    if (!array)
        DBG_REPORT(kDWarn, "ArrayTDRFromHistoryTMI: Incorrect assumption about array structure");
    return array;
}

namespace {

// A ring that can be read. If it doesn't match its record, it counts as empty.
class Ring {
public:
    Ring(const StripChart& chart, const ChartHistory& history, const TDR& pointType)
        : m_eltSize(chart.eltSize), m_next(history.next)
    {
        const uint32_t size = history.buffer ? DSGetHandleSize(history.buffer) : 0;
        const bool hasPlots = chart.dims == 2;
        if (!hasPlots && chart.dims != 1) {
            DBG_REPORT(kDWarn, "Invalid Dimsize " << chart.dims);
            return;
        }
        if (size < chart.dims * sizeof(int32_t) || !pointType || m_eltSize < pointType.DataSize() || m_eltSize <= 0)
            return;
        const int32_t capacity = GetDimensionSize(*history.buffer, 0), plots = hasPlots ? GetDimensionSize(*history.buffer, 1) : 1;
        int32_t overflow = 0;
        const int32_t sizes[] = {capacity, plots};
        const uint64_t elements = uint32_t(NArrayElts(2, sizes, &overflow));
        if (overflow || chart.dataOffset < 0 || chart.dataOffset + elements * m_eltSize > size || m_next < 0 || m_next > capacity)
            return;
        m_data = *history.buffer + chart.dataOffset;
        m_capacity = capacity;
        m_plots = plots;
    }

    int32_t Capacity() const { return m_capacity; }
    int32_t Plots() const { return m_plots; }

    // Writes the newest points, beginning with the oldest of them.
    void Write(JQDataWriter& writer, const TDR& pointType, int32_t points) const
    {
        const int32_t wrapped = std::max(points - m_next, 0);
        WriteRun(writer, pointType, m_capacity - wrapped, wrapped);
        WriteRun(writer, pointType, m_next - (points - wrapped), points - wrapped);
    }

private:
    void WriteRun(JQDataWriter& writer, const TDR& pointType, int32_t first, int32_t points) const
    {
        const uint8_t* element = m_data + first * m_plots * m_eltSize;
        for (int32_t i = 0; i < points * m_plots; i++, element += m_eltSize)
            writer.WriteData(pointType, element, 1);
    }

    const uint8_t* m_data = nullptr;
    int32_t m_eltSize, m_next;
    int32_t m_capacity = 0, m_plots = 0;
};

}  // namespace

static int32_t CountNewPoints(const ChartHistory& history, OrNull<uint32_t*> previousX)
{
    if (!previousX)
        return history.filled;
    if (*previousX > uint32_t(history.total)) {
        DBG_REPORT(kDPrintf, "GetStripChartHistory: *prevXValue is not correct, setting it to zero.");
        *previousX = 0;
    }
    return std::min(int32_t(history.total - *previousX), history.filled);
}

SentPoints GetStripChartHistory(StripChart* chart, const TDR& pointType, OrNull<OutputBuf*> output, OrNull<uint32_t*> previousXInOut)
{
    const ThMutexHolder holder(chart->lock);
    const ChartHistory& history = previousXInOut ? chart->history : chart->update;
    const Ring ring(*chart, history, pointType);
    const int32_t points = std::clamp(CountNewPoints(history, previousXInOut), 0, ring.Capacity());

    JQDataWriter writer(output, kFlatDataVersion, GetNonSwappingEndianizer());
    writer.WriteI32(chart->history.total);
    writer.WriteI32(points);
    if (chart->dims == 2)
        writer.WriteI32(ring.Plots());
    ring.Write(writer, pointType, points);
    OrThrow(writer.GetError());

    const SentPoints sent = {uint32_t(previousXInOut ? points : chart->update.total), uint32_t(ring.Plots())};
    if (previousXInOut)
        *previousXInOut = chart->history.total;
    else
        chart->update.total = chart->update.filled = chart->update.next = 0;
    return sent;
}
