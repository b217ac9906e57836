// Commands of remote debuggers about units.
#include "components/IDebugger.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "debugger/KQDebugger.h"
#include "exec/calls/Callers.h"
#include "exec/dataspace/DataSpace.h"
#include "panels/commands/ClientCommand.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/serving/LoadImage.h"
#include "panels/serving/OpenPanel.h"
#include "panels/units/ProbeValue.h"
#include "panels/units/UnitState.h"
#include "units/Gexon.h"

static IDebugger* DebuggerOf(const ClientCommand& command)
{
    // Null both for a missing unit and for a unit without a debugger, so callers have to check the
    // result before use.
    Gexon* const unit = command.Unit();
    return unit ? unit->GetDebugger() : nullptr;
}

// Reads a word of the record that describes a stopped node. Returns false if the record is too short.
static bool TakeWord(const ClientCommand& command, size_t word, int32_t* value)
{
    // Words count from 0 and have 4 bytes. Word 7 therefore needs at least 32 bytes of data and is
    // read from bytes 28 to 31. If the record is too short, the value stays as the caller set it.
    const bool isThere = command.data.size() >= (word + 1) * sizeof *value;
    if (isThere)
        *value = int32_t(ReadBE32(command.data.data() + word * sizeof *value));
    return isThere;
}

// -- Nodes

void commands::DoneHiliting(ClientCommand& command)
{
    constexpr size_t kNode = 7;
    IDebugger* const debugger = DebuggerOf(command);
    int32_t node = 0;
    // A missing debugger and a short record are treated alike: nothing is done, and the reply
    // carries kArgErr.
    const bool fits = debugger && TakeWord(command, kNode, &node);
    if (fits)
        (void)debugger->DoneHiliting(node);
    command.Reply(kFPHilitingDone, fits ? kNoErr : kArgErr);
}

void commands::ClearHiliteQueue(ClientCommand& command)
{
    IDebugger* const debugger = DebuggerOf(command);
    // During single stepping the queue is left alone, yet the reply still reports success.
    if (debugger && !debugger->IsSingleStepping())
        debugger->ClearHiliteQueue();
    command.Reply(kFPHiliteQueueCleared, debugger ? kNoErr : kArgErr);
}

void commands::ChangeNodeFlags(ClientCommand& command)
{
    const auto [node, flags, on] = command.header.Words<FPNodeFlagsWords>();
    // Without a debugger the marks stay as they are. The reply doesn't show this, because it
    // returns the error field of the request.
    if (IDebugger* const debugger = DebuggerOf(command))
        debugger->ChgDSNodeDBGFlagsFlags(node, flags, on != 0);
    command.Reply(kFPNodeDbgFlagsChanged, command.header.error);
}

void commands::Fire(ClientCommand& command)
{
    constexpr size_t kNode = 5;
    IDebugger* const debugger = DebuggerOf(command);
    int32_t node = 0;
    // Unlike in DoneHiliting, the two failures can be told apart: kFailureErr means that there is
    // no debugger, kArgErr that the record has fewer than 24 bytes and so lacks word 5.
    MgErr err = debugger ? kNoErr : kFailureErr;
    if (!err && !TakeWord(command, kNode, &node))
        err = kArgErr;
    if (!err)
        debugger->Fire(node);
    command.Reply(kFPDebugFired, err);
}

// -- Units

// Returns the flags that the debugger sets, but leaves those as they are that keep viewers out: a remote debugger neither edits the
// program nor checks whether it fits.
static KQInstrState WithoutHolds(const Gexon& unit, uint32_t told)
{
    // Bits inside the mask come from the unit, all others from the debugger. If the mask were
    // 0x30, told 0x11 and the unit's state 0x22, the result would be 0x01 | 0x20 = 0x21.
    return (KQInstrState(told) & ~kKeepOthersOut) | (unit.m_instrState & kKeepOthersOut);
}

void commands::SetUnitFlags(ClientCommand& command)
{
    const auto [instrState, execState] = command.header.Words<FPSetStateWords>();
    Gexon* const unit = command.Unit();
    if (unit) {
        // Only these four states are taken from the debugger. If nothing but kKQBad remains after
        // masking, the unit keeps its present execution state while its other flags still change.
        const KQExecState told(KQExecState(execState) & (kKQRunning | kKQReserved | kKQActive | kKQIdle));
        SetUnitState(unit, WithoutHolds(*unit, instrState), told == kKQBad ? unit->m_execution.GetKQExecState() : told);
    }
    command.Reply(kFPKQFlagsSet, unit ? kNoErr : kArgErr);
}

void commands::SetAfterProbes(ClientCommand& command)
{
    const uint32_t wanted = command.header.Words<FPSetStateWords>().instrState;
    Gexon* const unit = command.Unit();
    // The result of SetAfterProbesOf goes straight into the reply. The holds are kept here as in
    // SetUnitFlags.
    command.Reply(kFPAfterProbesSet, unit ? SetAfterProbesOf(unit, WithoutHolds(*unit, wanted)) : kArgErr);
}

void commands::SendProbeValue(ClientCommand& command)
{
    FPMsgInfo reply(kFPProbeValueReply, command.header.serverRef);
    // The probe's number is repeated from the request, so that the debugger can tell which probe
    // the value belongs to.
    reply.Saying(FPProbeWords{command.header.Words<FPProbeWords>().probe});
    (void)command.connection.SendPacket(std::move(reply.Answering(command.header)));
}

// -- Panels of units, which a debugger opens separately

void commands::ReserveUnit(ClientCommand& command)
{
    // The values follow only if the panel could be shown. The reply comes last and carries the
    // first error of the two steps.
    MgErr err = ShowToDebugger(command.connection, command.Unit(), true);
    if (!err)
        err = SendAllControlValues(command.connection, command.header.serverRef);
    command.Reply(kFPReservedForDebugger, err);
}

// Disposes of a probe's unit that the debugger has sent. For any other unit, closes only the debugger's panel.
void commands::DisposeUnit(ClientCommand& command)
{
    // The message needs only kFPServesUnit, so clients that don't debug get here as well. For them
    // it means the same as kFPCloseKQ.
    if (!command.connection.Debugs())
        return ClosePanel(command);
    const ServedUnit* const served = command.connection.units.Find(command.header.serverRef);
    if (served && served->isFromImage)
        (void)command.connection.CloseKQForConnection(command.header.serverRef);
    else
        (void)ShowToDebugger(command.connection, command.Unit(), false);
}

// -- Calls

void commands::SetCallerFlags(ClientCommand& command)
{
    const auto [flags, node] = command.header.Words<FPCallerFlagsWords>();
    DataSpace* const space = command.Space();
    // Without a data space the loop doesn't start. Only the first call with this node gets the
    // flags, and if no call matches, the reply still says kNoErr.
    for (KQParamTable* call = space ? space->Header()->paramTable : nullptr; call; call = call->next)
        if (call->callerNode == node) {
            // The cast also gives null if there is no debugger at all; the flags are then dropped.
            if (auto* const debugger = dynamic_cast<KQDebugger*>(DebuggerOf(command)))
                debugger->AddWishes(call, flags);
            break;
        }
    command.Reply(kFPCallerFlagsSet, space ? kNoErr : kArgErr);
}

void commands::SendCaller(ClientCommand& command)
{
    constexpr int32_t kHasNoDiagram = 8;
    Gexon* caller = nullptr;
    int32_t node = 0;
    FPMsgInfo reply(kFPCallerReply, command.header.serverRef);
    // The caller is checked after GetCallerNIdx has filled it in, so the order of the conditions
    // matters. If one fails, the reply goes out without these words, so the debugger isn't left
    // waiting.
    if (command.Space() && GetCallerNIdx(command.Space()->Header(), &caller, &node) && caller && caller->Kind() != kHasNoDiagram)
        reply.Saying(FPCallerWords{0, node, 0, command.connection.units.ServerRefnumOfKQ(caller)});
    (void)command.connection.SendPacket(std::move(reply.Answering(command.header)));
}

// -- All units

void commands::RequestUnits(ClientCommand& command)
{
    // One message serves both kinds of clients: a debugger gets the units, any other client gets
    // the panels. An answer is sent from here only if the work couldn't be run.
    if (const MgErr err = command.RunAtRootLevel(command.connection.Debugs() ? SendDbgKQs : OpenAllPanels))
        SendRefusal(command.connection, command.header.sequence, err, "");
}

void commands::LoadUnit(ClientCommand& command)
{
    // Both kFPLoadProbe and kFPLoadProbeAgain lead here. This reply covers only a failure of
    // RunAtRootLevel.
    if (const MgErr err = command.RunAtRootLevel(LoadKQFromMemImage))
        command.Reply(kFPLoadProbeReply, err);
}
