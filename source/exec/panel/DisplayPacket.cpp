/*
 * Puts an element's value and the points of its charts into one buffer. The chart table comes
 * before data whose sizes aren't known yet, so Build first writes zeros for header and table, and
 * copies the finished table over them at the end. Errors travel as exceptions up to
 * BuildPacketForOpScheduleUpdateDCODisplay, which turns them into a return code and restores the x
 * values.
 */
#include "exec/panel/DisplayPacket.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/charts/ChartTransfer.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/PanelData.h"
#include "exec/panel/RTTransfer.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr int32_t kDisplayMode = 0x1000;

// Copied to the packet as it lies in memory, 12 bytes a line. With a header of 100 bytes and two
// charts, the table takes bytes 100 to 123 and the value starts at 124.
struct ChartLine {  // a line of the chart table
    uint32_t bytes, points, plots;
};

void WriteZeros(OutputBuf* output, uint32_t size)
{
    MgErr err = kNoErr;
    if (uint8_t* const room = output->GetDataPointer(size, err))
        std::memset(room, 0, size);
    OrThrow(err);
}

ChartLine WriteChart(DSHeader* header, const ChartEntry& entry, OutputBuf* output, OrNull<uint32_t*> previousX)
{
    StripChart* const chart = ChartAt(header, entry.offset);
    if (!chart)
        OrThrow(kCorruptErr);
    const uint32_t start = output->GetBytesWritten();
    const TDR pointType = ArrayTDRFromHistoryTMI(header->typeMap, entry.tmi).GetEltTD();
    const SentPoints sent = GetStripChartHistory(chart, pointType, output, previousX);
    return {output->GetBytesWritten() - start, sent.points, sent.plots};
}

void Build(DSHeader* header, int32_t element, uint32_t headerSize, std::span<uint32_t> previousX, DisplayPacket* packet)
{
    const OperateValue value = OperateValueOf(header, element);
    if (!value)
        OrThrow(kArgErr);
    // OperateValueOf returns an empty value for a missing element, so the element can't be null
    // here.
    const bool isChart = DSFPElement(header, element)->displayFlags & kFPDCOHasCharts;
    ChartGroup* const group = isChart ? FindChartGroup(header, element) : nullptr;
    if (isChart && !group) {
        DBG_REPORT(kDWarn, "index exceeds nExtraDCOInfoEntries");
        OrThrow(kArgErr);
    }
    std::vector<ChartLine> table(group ? group->count : 0);
    const uint32_t tableSize = table.size() * sizeof(ChartLine);
    OutputBuf* const output = &packet->output;
    WriteZeros(output, headerSize + tableSize);
    RTTransferDataWriter writer(output, kDisplayMode, header);
    packet->flatSize = writer.WriteData(value.type, value.datum, 1);
    OrThrow(writer.GetError());
    // If the number of x values doesn't match, say one for two charts, none is used and both
    // charts get null.
    const bool goesOn = previousX.size() == table.size();
    for (uint32_t i = 0; i < table.size(); i++)
        table[i] = WriteChart(header, group->Entries()[i], output, goesOn ? &previousX[i] : nullptr);
    packet->chartCount = int32_t(table.size());
    const UHandle bytes = OrThrow(packet->output.GetHandle(false));
    if (tableSize)
        std::memcpy(*bytes + headerSize, table.data(), tableSize);
}

}  // namespace

std::span<uint8_t> DisplayPacket::Bytes()
{
    const UHandle bytes = output.GetHandle(false);
    return bytes ? std::span(*bytes, output.GetBytesWritten()) : std::span<uint8_t>();
}

MgErr BuildPacketForOpScheduleUpdateDCODisplay(DataSpace* dataSpace, int32_t element, uint32_t headerSize, std::span<uint32_t> previousXInOut,
                                               DisplayPacket* emptyPacket)
{
    if (!dataSpace || !dataSpace->Header())
        return kArgErr;
    // When a later chart fails, the x values of earlier ones may already have moved on, hence the
    // copy.
    const std::vector before(previousXInOut.begin(), previousXInOut.end());
    const MgErr err = CodeOf([&] { Build(dataSpace->Header(), element, headerSize, previousXInOut, emptyPacket); });
    if (err)
        std::copy(before.begin(), before.end(), previousXInOut.begin());
    return err;
}
