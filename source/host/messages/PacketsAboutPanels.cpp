// Packets for panels that are displayed on the development host.
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DSTables.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DisplayPacket.h"
#include "host/messages/PacketBuilder.h"
#include "panels/updates/ExtraDCOInfo.h"
#include "units/Gexon.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <cstring>

static fq::jq::remoteobject::RChannel* ChannelOf(PacketBuilder& packet)
{
    RTProtocol* const protocol = packet.Connection().Protocol();
    return protocol ? protocol->RemoteChannel() : nullptr;
}

// -- Values

static void BuildDisplayUpdate(PacketBuilder& packet)
{
    if (packet.Unit().m_flags5 & kKQSilent || !packet.Object()->GetEjqChannel())
        return packet.Drop();
    const auto element = int32_t(packet.Message().args[0]);
    DisplayPacket display;
    DataSpace* const dataSpace = packet.DataHeader().owner;
    const std::span<uint32_t> sentCharts = packet.Connection().extraDCOInfo.GetPreviousXValues(dataSpace, element, ChannelOf(packet));
    OrThrow(BuildPacketForOpScheduleUpdateDCODisplay(dataSpace, element, packet.kHeaderSize, sentCharts, &display));
    packet.TakeTail(&display.output);
    packet.Connection().toldValues.Add(packet.Unit().m_execution, element);
    packet.Header().args[0] = uint32_t(element);
    packet.Header().args[1] = display.flatSize;
    packet.Header().args[2] = uint32_t(display.chartCount);
}

// -- Charts

static void BuildClearChart(PacketBuilder& packet)
{
    const auto element = int32_t(packet.Message().args[0]), chart = int32_t(packet.Message().args[1]);
    packet.Connection().extraDCOInfo.SendAllOf(packet.DataHeader().owner, element, chart, ChannelOf(packet));
    packet.Header().args[0] = uint32_t(element);
    packet.Header().args[1] = uint32_t(chart);
}

// -- Blocks of memory that come with a message, which owns them

static uint8_t* CopyBlock(PacketBuilder& packet, uint32_t address, uint32_t size, uint32_t more = 0)
{
    const auto* const block = reinterpret_cast<const uint8_t*>(address);
    uint8_t* const tail = packet.MakeTail((block ? size : 0) + more);
    if (block)
        std::memcpy(tail, block, size);
    return tail + (block ? size : 0);
}

static void BuildAttributeCall(PacketBuilder& packet)
{
    constexpr int kWords = 5;
    const uint32_t* const args = packet.Message().args;
    uint8_t* const words = CopyBlock(packet, args[1], args[0], kWords * sizeof(uint32_t));
    for (int i = 0; i < kWords; i++)
        WriteBE32(words + 4 * i, args[4 + i]);
    packet.Header().args[0] = args[0];
    packet.Header().args[1] = args[3];
    packet.Header().args[2] = args[2];
}

static void BuildPanelStatus(PacketBuilder& packet)
{
    const uint32_t* const args = packet.Message().args;
    (void)CopyBlock(packet, args[3], args[4]);
    std::copy_n(args, 3, packet.Header().args);
    packet.Header().args[4] = args[4];
}

static void BuildServerStatus(PacketBuilder& packet)
{
    const uint32_t* const args = packet.Message().args;
    (void)CopyBlock(packet, args[2], args[3]);
    std::copy_n(args, 2, packet.Header().args);
    packet.Header().args[3] = args[3];
}

// -- Panels inside panels

static uint32_t PlaceOfSubPanel(DataSpace* dataSpace, uint32_t id)
{
    DSHeader* const header = dataSpace->Header();
    const auto count = uint32_t(std::max(header->listHCount, 0));
    uint32_t i = 0;
    if (header->listH && DSOffsetInBounds(dataSpace, header->listH, int32_t(count * sizeof(DSSubPanel))))
        for (const auto* const elements = DSDatum<DSSubPanel>(header, header->listH); i < count && elements[i].id != id;)
            i++;
    else
        i = count;
    if (i == count)
        DBG_REPORT(kDAbort, "This subpanel isn't in the special-DDO table");
    return i;
}

static void BuildSubPanel(PacketBuilder& packet)
{
    const auto* const unit = reinterpret_cast<const Gexon*>(packet.Message().args[0]);
    if (!packet.DataSpaceIfAny()) {
        DBG_REPORT(kDAbort, "");
        return packet.Drop();
    }
    const std::string name = unit->m_identity.GetDelimitedName();
    uint8_t* const tail = packet.MakeTail(8 + uint32_t(name.size()));
    WriteBE32(tail, PlaceOfSubPanel(packet.DataSpaceIfAny(), packet.Message().args[1]));
    WriteBE32(tail + 4, uint32_t(name.size()));
    std::memcpy(tail + 8, name.data(), name.size());
}

std::span<const PacketKind> PacketsAboutPanels()
{
    static constexpr PacketKind kKinds[] = {
        {kOpScheduleUpdateDCODisplay, BuildDisplayUpdate}, {kOpClearChartHistory, BuildClearChart}, {kOpDoDDOAttrCall, BuildAttributeCall},
        {kOpFPDSStatusUpdate, BuildPanelStatus}, {kOpWSQStatusUpdate, BuildServerStatus}, {kOpInsertSubPanelKQ, BuildSubPanel},
    };
    return kKinds;
}
