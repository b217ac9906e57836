// What panels show that clients have open. The message names the element; its value, and what its charts have drawn since the client
// was last told, are fetched now.
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DisplayPacket.h"
#include "panels/messages/FPPacketBuilder.h"
#include "units/Gexon.h"

static void BuildControlValue(FPPacketBuilder& packet)
{
    const auto element = int32_t(packet.Args()[0]);
    OrThrow(packet.Unit().m_flags5 & kKQSilent ? kFailureErr : kNoErr);
    DisplayPacket display;
    const std::span<uint32_t> sentCharts = packet.Connection().extraDCOInfo.GetPreviousXValues(&packet.Space(), element);
    OrThrow(BuildPacketForOpScheduleUpdateDCODisplay(&packet.Space(), element, 0, sentCharts, &display));
    packet.TakeData(&display.output);
    packet.Args()[1] = display.flatSize;
    packet.Args()[2] = uint32_t(display.chartCount);
}

// From here on the client gets the chart's points from the first one.
static void BuildChartReset(FPPacketBuilder& packet)
{
    if (const DataSpace* const space = packet.SpaceIfAny())
        (void)packet.Connection().extraDCOInfo.ResetPreviousXValue(space, int32_t(packet.Args()[0]), int32_t(packet.Args()[1]));
}

std::span<const FPPacketKind> PacketsOfValues()
{
    static constexpr FPPacketKind kKinds[] = {{kFPControlValue, BuildControlValue}, {kFPChartReset, BuildChartReset}};
    return kKinds;
}
