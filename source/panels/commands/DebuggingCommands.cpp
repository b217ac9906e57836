// What remote debuggers do with units.
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "exec/calls/Callers.h"
#include "exec/dataspace/DataSpace.h"
#include "headless/interfaces/IDebugger.h"
#include "panels/commands/ClientCommand.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/serving/LoadImage.h"
#include "panels/units/ProbeValue.h"
#include "panels/units/UnitState.h"
#include "units/Gexon.h"

static IDebugger* DebuggerOf(const ClientCommand& command)
{
    Gexon* const unit = command.Unit();
    return unit ? unit->GetDebugger() : nullptr;
}

// A word of the record that describes a stopped node. None: it breaks off.
static bool TakeWord(const ClientCommand& command, size_t word, int32_t* value)
{
    const bool isThere = command.data.size() >= (word + 1) * sizeof *value;
    if (isThere)
        *value = int32_t(ReadBE32(command.data.data() + word * sizeof *value));
    return isThere;
}

// -- Nodes

static void DoneHiliting(ClientCommand& command)
{
    constexpr size_t kNode = 7;
    IDebugger* const debugger = DebuggerOf(command);
    int32_t node = 0;
    const bool fits = debugger && TakeWord(command, kNode, &node);
    if (fits)
        (void)debugger->DoneHiliting(node);
    command.Reply(kFPHilitingDone, fits ? kNoErr : kArgErr);
}

static void ClearHiliteQueue(ClientCommand& command)
{
    IDebugger* const debugger = DebuggerOf(command);
    if (debugger && !debugger->IsSingleStepping())
        debugger->ClearHiliteQueue();
    command.Reply(kFPHiliteQueueCleared, debugger ? kNoErr : kArgErr);
}

static void ChangeNodeFlags(ClientCommand& command)
{
    const auto& [node, flags, on, a, b, c, d] = command.header.args;
    if (IDebugger* const debugger = DebuggerOf(command))
        debugger->ChgDSNodeDBGFlagsFlags(int32_t(node), int32_t(flags), on != 0);
    command.Reply(kFPNodeDbgFlagsChanged, command.header.error);
}

static void Fire(ClientCommand& command)
{
    constexpr size_t kNode = 5;
    IDebugger* const debugger = DebuggerOf(command);
    int32_t node = 0;
    MgErr err = debugger ? kNoErr : kFailureErr;
    if (!err && !TakeWord(command, kNode, &node))
        err = kArgErr;
    if (!err)
        debugger->Fire(node);
    command.Reply(kFPDebugFired, err);
}

// -- Units

static void SetKQFlags(ClientCommand& command)
{
    Gexon* const unit = command.Unit();
    if (unit)
        SetUnitState(unit, KQInstrState(command.header.args[0]), command.header.args[1]);
    command.Reply(kFPKQFlagsSet, unit ? kNoErr : kArgErr);
}

static void SetAfterProbes(ClientCommand& command)
{
    Gexon* const unit = command.Unit();
    command.Reply(kFPAfterProbesSet, unit ? SetAfterProbesOf(unit, KQInstrState(command.header.args[0])) : kArgErr);
}

static void SendProbeValue(ClientCommand& command)
{
    FPMsgInfo reply(kFPProbeValueReply, command.header.serverRef);
    reply.args[0] = command.header.args[0];
    (void)command.connection.SendPacket(std::move(reply.Answering(command.header)));
}

// -- Their panels, which a debugger opens apart

static void ReserveKQ(ClientCommand& command)
{
    MgErr err = ShowToDebugger(command.connection, command.Unit(), true);
    if (!err)
        err = SendAllControlValues(command.connection, command.header.serverRef);
    command.Reply(kFPReservedForDebugger, err);
}

// A probe's unit, which he has sent, goes; of others he closes the panel.
void DisposeKQForDebugger(ClientCommand& command)
{
    const ServedUnit* const served = command.connection.units.Find(command.header.serverRef);
    if (served && served->isFromImage)
        (void)command.connection.CloseKQForConnection(command.header.serverRef);
    else
        (void)ShowToDebugger(command.connection, command.Unit(), false);
}

// -- Calls

static void SetCallerFlags(ClientCommand& command)
{
    const auto& [flags, node, a, b, c, d, e] = command.header.args;
    DataSpace* const space = command.Space();
    for (KQParamTable* call = space ? space->Header()->paramTable : nullptr; call; call = call->next)
        if (call->callerNode == int32_t(node)) {
            call->flags |= flags;
            break;
        }
    command.Reply(kFPCallerFlagsSet, space ? kNoErr : kArgErr);
}

static void SendCaller(ClientCommand& command)
{
    constexpr int32_t kHasNoDiagram = 8;
    Gexon* caller = nullptr;
    int32_t node = 0;
    FPMsgInfo reply(kFPCallerReply, command.header.serverRef);
    if (command.Space() && GetCallerNIdx(command.Space()->Header(), &caller, &node) && caller && caller->Kind() != kHasNoDiagram) {
        reply.args[1] = uint32_t(node);
        reply.args[3] = command.connection.units.ServerRefnumOfKQ(caller);
    }
    (void)command.connection.SendPacket(std::move(reply.Answering(command.header)));
}

// -- All of them

static void RequestUnits(ClientCommand& command)
{
    if (const MgErr err = command.RunLater(SendDbgKQs))
        (void)SendRefusal(command.connection, command.header.sequence, err, "");
}

static void LoadUnit(ClientCommand& command)
{
    if (const MgErr err = command.RunLater(LoadKQFromMemImage))
        command.Reply(kFPLoadProbeReply, err);
}

std::span<const ClientCommandKind> CommandsOfDebuggers()
{
    static constexpr ClientCommandKind kKinds[] = {
        {kFPLoadProbe, LoadUnit},
        {kFPLoadProbeAgain, LoadUnit},
        {kFPDbgKQsRequest, RequestUnits},
        {kFPDoneHiliting, DoneHiliting},
        {kFPClearHiliteQueue, ClearHiliteQueue},
        {kFPSetKQFlags, SetKQFlags},
        {kFPChangeNodeDbgFlags, ChangeNodeFlags},
        {kFPDebugFire, Fire},
        {kFPSetAfterProbes, SetAfterProbes},
        {kFPGetProbeValue, SendProbeValue},
        {kFPReserveKQ, ReserveKQ},
        {kFPSetCallerFlags, SetCallerFlags},
        {kFPGetCaller, SendCaller},
    };
    return kKinds;
}
