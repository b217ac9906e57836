// Packets for probes that the development host displays.
#include "core/DebugStream.h"
#include "host/messages/PacketBuilder.h"
#include "panels/units/ProbeValue.h"

static bool WriteProbe(PacketBuilder& packet, int32_t probe)
{
    if (!packet.DataSpaceIfAny()) {
        DBG_REPORT(kDWarn, "RTEmbConnection::BuildPacket: kOpAutoProbeVal: dsp == NULL");
        return false;
    }
    if (!WriteProbeOf(packet.DataSpaceIfAny(), probe, [&](uint32_t size) { return packet.MakeTail(size); }))
        return false;
    packet.Header().args[0] = uint32_t(probe);
    packet.Header().args[1] = packet.Header().tailLength;
    return true;
}

static void BuildAutoProbeValue(PacketBuilder& packet)
{
    if (!WriteProbe(packet, int32_t(packet.Message().args[0])))
        packet.Drop();
}

// Builds a probe's value on request. The packet is sent even without a value, because the host waits for it.
static void BuildAskedProbeValue(PacketBuilder& packet)
{
    packet.Header().error = CodeOf([&]() -> MgErr { return WriteProbe(packet, int32_t(packet.Message().dataWord)) ? kNoErr : kArgErr; });
    if (packet.Header().error)
        packet.SetTailLength(0);
}

std::span<const PacketKind> PacketsOfProbes()
{
    static constexpr PacketKind kKinds[] = {{kOpAutoProbeVal, BuildAutoProbeValue}, {kOpGetAPDataAck, BuildAskedProbeValue}};
    return kKinds;
}
