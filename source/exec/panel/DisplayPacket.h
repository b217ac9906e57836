// What makes a panel that is shown elsewhere display an element's new value: the value, and the new points of its charts.
//
//   header          for the protocol, zeros at first
//   chart table     for each chart: bytes, points, plots
//   value
//   charts          as GetStripChartHistory writes them
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "text/streams/OutputBuf.h"
#include <span>

struct DisplayPacket {
    static constexpr uint32_t kHeaderSize = 100;  // in the protocols that we have

    std::span<uint8_t> Bytes();  // none after an error

    HandleOutputBuf output{256};
    int32_t chartCount = 0;
    uint32_t flatSize = 0;       // of the value
};

// With previous x values, one for each chart, the charts go on from there; else they give what the panel here hasn't been
// told of. Into a new packet. kArgErr: no such element, or it has no value; and other errors. The x values stay then.
[[nodiscard]] MgErr BuildPacketForOpScheduleUpdateDCODisplay(DataSpace* dataSpace, int32_t element, uint32_t headerSize,
                                                             std::span<uint32_t> previousXInOut, DisplayPacket* emptyPacket);  // x: by chart, or none
