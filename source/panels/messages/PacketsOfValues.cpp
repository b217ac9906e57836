// Packets with the values of panels that clients have open. The queued message only names the element: its value, and the points that its
// charts have drawn since the client's last update, are fetched when the packet is built.
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DisplayPacket.h"
#include "panels/messages/FPPacketBuilder.h"
#include "panels/units/ProbeValue.h"
#include "units/Gexon.h"

static void BuildControlValue(FPPacketBuilder& packet)
{
    const int32_t element = packet.Message().Element();
    OrThrow(packet.Unit().m_flags5 & kKQSilent ? kFailureErr : kNoErr);
    DisplayPacket display;
    const std::span<uint32_t> sentCharts = packet.Connection().extraDCOInfo.GetPreviousXValues(&packet.Space(), element, &packet.Connection().GetRChannel());
    OrThrow(BuildPacketForOpScheduleUpdateDCODisplay(&packet.Space(), element, 0, sentCharts, &display));
    packet.TakeData(&display.output);
    packet.Message().Saying(FPValueWords{element, display.flatSize, uint32_t(display.chartCount)});
}

// Builds a chart's reset. After it the client gets the chart's points from the first one.
static void BuildChartReset(FPPacketBuilder& packet)
{
    const auto [element, chart, isReady] = packet.Message().Words<FPChartWords>();
    if (DataSpace* const space = packet.SpaceIfAny())
        packet.Connection().extraDCOInfo.SendAllOf(space, element, chart, &packet.Connection().GetRChannel());
}

// -- Probes of a debugger

static bool WriteProbe(FPPacketBuilder& packet)
{
    auto words = packet.Message().Words<FPProbeWords>();
    DataSpace* const space = packet.SpaceIfAny();
    const bool isWritten = space && WriteProbeOf(space, words.probe, [&](uint32_t size) { return packet.MakeData(words.length = size); });
    packet.Message().Saying(words);
    return isWritten;
}

static void BuildProbeValue(FPPacketBuilder& packet) { OrThrow(WriteProbe(packet) ? kNoErr : kArgErr); }

static void BuildAskedProbeValue(FPPacketBuilder& packet)
{
    if (!packet.SpaceIfAny())
        DBG_REPORT(kDWarn, "FPServerConnection::BuildPacket: Invalid DS Header");
    packet.Message().error = WriteProbe(packet) ? kNoErr : kArgErr;
}

std::span<const FPPacketKind> PacketsOfValues()
{
    static constexpr FPPacketKind kKinds[] = {
        {kFPControlValue, BuildControlValue}, {kFPChartReset, BuildChartReset}, {kFPProbeValue, BuildProbeValue}, {kFPProbeValueReply, BuildAskedProbeValue}};
    return kKinds;
}
