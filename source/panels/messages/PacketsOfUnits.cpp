// Packets that describe units and their state.
#include "components/IDebugger.h"
#include "core/ByteOrder.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/debugging/Debuggee.h"
#include "exec/systems/ExecThreadLoop.h"
#include "loading/XMLFileLocator.h"
#include "panels/messages/FPPacketBuilder.h"
#include "panels/messages/UnitMessages.h"
#include "panels/units/KQImage.h"
#include "panels/units/UnitState.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "text/strings/PString.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>
#include <cstring>

// -- State

static void BuildState(FPPacketBuilder& packet)
{
    const HostUnitState state = GetHostUnitState(packet.Unit());
    KQInstrState shown = packet.Unit().m_instrState & ~kKQNotReady;
    if (!packet.Connection().Debugs())
        shown &= ~kKQDebugCapable;
    packet.Message().Saying(FPKQStateWords{shown.GetBits(), state.execState, uint32_t(uint8_t(state.flags[kHostFlagRunning])) << 24});
}

static void BuildInfo(FPPacketBuilder& packet)
{
    const HostUnitState state = GetHostUnitState(packet.Unit());
    std::memcpy(packet.MakeData(sizeof state), &state, sizeof state);
}

static void BuildInfoWithDebugState(FPPacketBuilder& packet)
{
    const HostUnitState state = GetHostUnitState(packet.Unit());
    const IDebugger* const debugger = packet.Unit().GetDebugger();
    packet.WriteData([&](BinDataWriter& writer) {
        writer.WriteBytes(&state, sizeof state);
        if (debugger)
            debugger->Flatten(writer);
    });
}

// -- Marks of the debugger: 8 bytes for each node, then a word for each element if elements have marks, too

uint32_t SizeOfNodeFlags(const DSHeader& header)
{
    const uint32_t nodes = header.debugTable ? uint32_t(std::max(header.debugNodeCount, 0)) : 0;
    return nodes * 8 + (gNewStyleNodeDebug ? (header.clumpCount + kQEFirstClump - 1) * sizeof(uint32_t) : 0);
}

static void BuildNodeFlags(FPPacketBuilder& packet)
{
    DSHeader& header = *packet.Space().Header();
    uint8_t* at = packet.MakeData(SizeOfNodeFlags(header));
    for (int32_t node = 0; header.debugTable && node < header.debugNodeCount; node++, at += 8)
        std::memcpy(at, DSGetTableEntryByIdx(header.debugTable, node), 8);
    if (!gNewStyleNodeDebug)
        return;
    for (uint32_t index = kQEGo; const QElement* const clump = QEFromIdx(&header, index); index++, at += sizeof(uint32_t))
        WriteBE32(at, clump->codeWords[0]);
}

// -- The unit with its panel

namespace {

// Sent to a client that opens a panel, before the blocks of the unit. Big-endian.
struct PanelDownload {
    uint32_t isClone;
    uint32_t callerFlags;
    uint32_t instrState;
    KQExecState execState;
    uint8_t name[256];
    uint8_t shownName[256];  // this and the next one are Pascal strings
    uint32_t hostWords[2];
    int32_t kind;
    uint32_t serverRef;
    int32_t asksForUpdates;
    uint32_t hasRemotePanel;
    uint32_t panelState;
    uint32_t isValid;
    uint32_t blockSize;
    uint32_t reserved[3];
    // For debuggers only: the numbers of the unit's execution, of the unit itself, and of its debugger.
    uint32_t reservations;
    uint32_t executionRef, unitRef, debuggerRef;
};
static_assert(sizeof(PanelDownload) == 592 && offsetof(PanelDownload, serverRef) == 540 && offsetof(PanelDownload, reservations) == 576);

}  // namespace

static PanelDownload DescribeUnit(const Gexon& unit, const KQImageRecord& record, uint32_t serverRef, bool debugs)
{
    PanelDownload download = {};
    download.isClone = unit.IsClone();
    download.callerFlags = record.callerFlags;
    download.instrState = record.instrState;
    download.execState = record.execState;
    PStrCpy(download.name, record.name);
    PStrCpy(download.shownName, unit.m_identity.GetDelimitedNamePStr());
    std::copy(std::begin(record.hostWords), std::end(record.hostWords), download.hostWords);
    download.kind = record.kind;
    download.serverRef = serverRef;
    download.asksForUpdates = int16_t(record.asksForUpdates);
    download.hasRemotePanel = record.hasRemotePanel;
    download.panelState = record.panelState;
    download.isValid = record.isValid;
    download.blockSize = record.blockSize;
    if (!debugs)
        return download;
    if (const DataSpace* const space = unit.m_execution.dataBlock)
        download.reservations = space->Header()->reservationCount;
    download.executionRef = unit.m_execution.ServerRef();
    download.unitRef = unit.m_serverKQID.PublishedId();
    download.debuggerRef = DebuggerRefOf(unit);
    return download;
}

static MgErr WritePanel(FPPacketBuilder& packet, Gexon& unit)
{
    const bool debugs = packet.Connection().Debugs();
    AutoDSHandle<UHandle> data(OrThrow(DSNewHandle(sizeof(PanelDownload))));
    KQImageRecord record;
    uint32_t size = 0;
    if (const MgErr err = PackageKQForRemotePanel(data, &size, &unit, 0, sizeof(PanelDownload), &record, debugs))
        return err;
    const PanelDownload download = DescribeUnit(unit, record, packet.Message().serverRef, debugs);
    std::memcpy(*data, &download, sizeof download);
    OrThrow(DSSetHandleSize(data, size));
    packet.Message().data = std::move(data);
    if (DataSpace* const space = packet.SpaceIfAny())
        packet.Connection().extraDCOInfo.SendAllCharts(space, &packet.Connection().GetRChannel());
    return kNoErr;
}

// Builds the panel's packet. If that fails, the client is told, because it waits for the panel.
static void BuildPanel(FPPacketBuilder& packet)
{
    Gexon* const unit = packet.UnitIfAny();
    if (!unit)
        DBG_REPORT(kDWarnInternal, "FPServerConnection::BuildPacket: Couldn't resolve viRefS!");
    const MgErr err = unit ? CodeOf([&] { return WritePanel(packet, *unit); }) : kArgErr;
    if (!err)
        return;
    FPServerConnection& connection = packet.Connection();
    const std::string name = unit ? unit->m_identity.GetDelimitedName() : "";
    SendRefusal(connection, packet.Message().answers, err == kMemErr ? kMemErr : kPanelNotSentErr, name);
    if (!unit || !FindRemoteFPObserver(unit, &connection))
        // The client never got the panel, and a call may be waiting for it.
        (void)connection.CloseKQForConnection(packet.Message().serverRef);
    OrThrow(kFailureErr);  // this error doesn't end the connection
}

// -- A unit of which the client has a copy

template <class Write> static void WriteTyped(FPPacketBuilder& packet, Write write)
{
    HandleOutputBuf output(4096);
    JQDataWriter writer(&output, gJQAPIVersion, GetNonSwappingEndianizer());
    write(writer);
    OrThrow(writer.GetError());
    packet.TakeData(&output);
}

static void BuildIdentity(FPPacketBuilder& packet)
{
    Gexon& unit = packet.Unit();
    WriteTyped(packet, [&](JQDataWriter& writer) {
        for (const uint32_t number : {unit.m_execution.ServerRef(), unit.m_serverKQID.PublishedId(), DebuggerRefOf(unit)})
            writer.WriteU32(number);
        OrThrow(unit.m_identity.Flatten(&writer, nullptr));
    });
}

static void BuildSubKQ(FPPacketBuilder& packet)
{
    if (packet.UnitIfAny())
        return BuildIdentity(packet);
    DBG_REPORT(kDWarn, "FPServerConnection::BuildPacket: Invalid DS Header");
    packet.Message().error = kArgErr;
}

static void BuildLoadReply(FPPacketBuilder& packet)
{
    if (packet.UnitIfAny())
        BuildIdentity(packet);
}

// -- Libraries, sent as they are stored here: debuggers read them themselves

static MgErr ReadLibrary(const LinkIdentity& identity, UHandle* contents)
{
    LoadState load(identity, LoadStateFlags::kNoDialog);
    XMLFileLocator locator(identity, PathRef::GetTypeFromExtension(identity.FileName()), &load);
    const MgErr err = locator.LookForFile();
    return err ? err : locator.ReadContents(contents);
}

static void BuildLibrary(FPPacketBuilder& packet)
{
    const LinkObj* const library = packet.Connection().libraries.at(packet.Message().serverRef - 1).Get();
    packet.Message().error = library ? kNoErr : kArgErr;
    if (!library)
        return;
    AutoDSHandle<UHandle> contents;
    packet.Message().error = ReadLibrary(library->Identity(), contents.Slot());
    WriteTyped(packet, [&](JQDataWriter& writer) {
        const uint32_t size = contents ? DSGetHandleSize(contents) : 0;
        OrThrow(library->Identity().Flatten(&writer, nullptr));
        writer.WriteU32(size);
        writer.WriteBytes(size ? *contents.Get() : nullptr, size);
    });
}

std::span<const FPPacketKind> PacketsOfUnits()
{
    static constexpr FPPacketKind kKinds[] = {
        {kFPKQState, BuildState}, {kFPKQInfo, BuildInfo}, {kFPKQInfoWithDebugState, BuildInfoWithDebugState}, {kFPNodeFlags, BuildNodeFlags},
        {kFPKQDownload, BuildPanel}, {kFPOpenSubKQ, BuildPanel}, {kFPInsertedKQDownload, BuildPanel},
        {kFPRequestedKQDownload, BuildPanel}, {kFPSubKQIdentity, BuildSubKQ}, {kFPLoadProbeReply, BuildLoadReply},
        {kFPLibraryDownload, BuildLibrary},
    };
    return kKinds;
}
