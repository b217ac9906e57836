// A message that makes a panel on another machine display an element's new value and the new points
// of its charts.
//
//   header          reserved for the protocol; contains zeros at first
//   chart table     for each chart: number of bytes, points and plots
//   value
//   charts          as written by GetStripChartHistory
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "text/streams/OutputBuf.h"
#include <span>

struct DisplayPacket {
    static constexpr uint32_t kHeaderSize = 100;  // in all supported protocols

    std::span<uint8_t> Bytes();  // empty after an error

    HandleOutputBuf output{256};
    int32_t chartCount = 0;
    uint32_t flatSize = 0;  // size of the flattened value
};

// Builds the message in a new packet. With previous x values, one for each chart, it contains the
// points after these, and the values are updated. If the span is empty, it contains the points that
// the panel on this machine hasn't received yet. Returns kArgErr if there is no such element or it
// has no value; other errors are possible. After an error the x values are unchanged.
[[nodiscard]] MgErr BuildPacketForOpScheduleUpdateDCODisplay(DataSpace* dataSpace, int32_t element, uint32_t headerSize,
                                                             std::span<uint32_t> previousXInOut, DisplayPacket* emptyPacket);
