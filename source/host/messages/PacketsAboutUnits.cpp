// Packets that describe units and their state.
#include "components/IAppServerExec.h"
#include "components/IDebugger.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/debugging/Debuggee.h"
#include "exec/systems/ExecThreadLoop.h"
#include "files/paths/PathFlatten.h"
#include "host/connection/Channels.h"
#include "host/downloads/Hierarchy.h"
#include "host/messages/PacketBuilder.h"
#include "host/notices/TargetErrorLog.h"
#include "panels/units/UnitState.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <algorithm>
#include <cstring>

static void BuildMemoryStats(PacketBuilder& packet)
{
    uint32_t a = 0, b = 0, c = 0, d = 0;
    const MgErr err = DSMemStats2(&a, &b, &c, &d, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    uint8_t* at = packet.MakeTail(4 * sizeof(uint64_t));
    for (const uint64_t value : {uint64_t(d) + a, uint64_t(a), uint64_t(b), uint64_t(c)}) {
        WriteBE64(at, value);
        at += sizeof value;
    }
    if (!packet.Header().error)
        packet.Header().error = err;
}

static HostUnitState StateForHost(PacketBuilder& packet)
{
    HostUnitState state = GetHostUnitState(packet.Unit());
    state.hasErrors = HasTargetErrors(packet.Connection().fetchedErrors) != 0;
    return state;
}

static void BuildState(PacketBuilder& packet)
{
    if (!packet.UnitIfAny() && packet.Message().error)
        return;  // the packet is sent without a state: the host waits to be told that there is no such unit
    const HostUnitState state = StateForHost(packet);
    std::memcpy(packet.MakeTail(sizeof state), &state, sizeof state);
}

// Builds the answer to an attach. Once the host has the debugger's state, it is told of each change.
static void BuildAttached(PacketBuilder& packet)
{
    const bool isAttached = !packet.Message().error && packet.UnitIfAny() && packet.Object()->GetEjqChannel();
    IDebugger* const debugger = isAttached ? packet.Unit().GetDebugger() : nullptr;
    if (!debugger)
        return BuildState(packet);
    const HostUnitState state = StateForHost(packet);
    packet.WriteTail([&](BinDataWriter& writer) {
        writer.WriteBytes(&state, sizeof state);
        debugger->Flatten(writer);
    });
    OrThrow(debugger->AddObserver(packet.Protocol().RemoteChannel()));
}

static void BuildSetState(PacketBuilder& packet)
{
    const HostUnitState state = GetHostUnitState(packet.Unit());
    packet.Header().args[0] = packet.Unit().m_instrState.GetBits();
    packet.Header().args[1] = state.execState;
    reinterpret_cast<uint8_t*>(&packet.Header())[56] = uint8_t(state.flags[kHostFlagRunning]);
}

static void BuildHasReferences(PacketBuilder& packet)
{
    Gexon* const unit = packet.UnitIfAny();
    packet.Header().dataWord = unit && Component<IAppServerExec>::Get().KQHasReferences(unit, nullptr);
}

static void BuildObjectClosed(PacketBuilder& packet) { (void)CloseChannel(&packet.Connection(), packet.Message().targetChannel); }

static void BuildCloseFailed(PacketBuilder& packet)
{
    const ConstPath path = packet.Object() ? packet.Object()->PathForHost() : nullptr;
    if (packet.Object())
        (void)FFlattenPath(path, packet.MakeTail(FFlattenPath(path, nullptr)));
}

// -- What the debugger highlights

static void BuildNodeFlags(PacketBuilder& packet, DSHeader& header)
{
    const uint32_t count = header.debugTable ? uint32_t(std::max(header.debugNodeCount, 0)) : 0;
    uint8_t* const tail = packet.MakeTail(sizeof count + count);
    WriteBE32(tail, count);
    for (uint32_t node = 1; node < count; node++)  // entry 0 of the table belongs to no node
        tail[sizeof count + node - 1] = DSGetTableEntryByIdx(header.debugTable, int32_t(node))[0];
}

static void BuildElementFlags(PacketBuilder& packet, DSHeader& header)
{
    constexpr uint32_t kWord = sizeof(uint32_t);
    const uint32_t last = header.clumpCount + kQEFirstClump - 1;
    uint8_t* const tail = packet.MakeTail(kWord + kWord * last);
    WriteBE32(tail, kWord * last);
    for (uint32_t index = 1; index <= last; index++)
        if (const QElement* const clump = QEFromIdx(&header, index))
            WriteBE32(tail + kWord * index, clump->codeWords[0]);
}

static void BuildHiliteFlags(PacketBuilder& packet) { (gNewStyleNodeDebug ? BuildElementFlags : BuildNodeFlags)(packet, packet.DataHeader()); }

std::span<const PacketKind> PacketsAboutUnits()
{
    static constexpr PacketKind kKinds[] = {
        {kOpDownLoadAck, BuildMemoryStats}, {kOpReportOSMemStatAckEJQ, BuildMemoryStats}, {kOpKQStateInfo, BuildState},
        {kOpAttachAck, BuildAttached}, {kOpSetKQState, BuildSetState},
        {kOpKQHasReferencesAck, BuildHasReferences}, {kOpJQLibClosed, BuildObjectClosed}, {kOpInstrumentClosed, BuildObjectClosed},
        {kOpCloseInstrumentFailed, BuildCloseFailed}, {kOpRJQRetHiliteFlags, BuildHiliteFlags}, {kOpJQHierInfo, BuildHierarchy},
    };
    return kKinds;
}
