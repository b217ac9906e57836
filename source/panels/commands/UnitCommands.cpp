// Commands of clients that ask about units or change them.
#include "components/IDebugger.h"
#include "core/ByteOrder.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/mirror/RemoteKQObj.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "panels/commands/ClientCommand.h"
#include "panels/messages/UnitMessages.h"
#include "panels/units/UnitState.h"
#include "panels/updates/RemoteChanges.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "units/Gexon.h"
#include <algorithm>

using namespace fq::jq::remoteobject;

void commands::SendInfo(ClientCommand& command)
{
    const uint32_t ref = command.header.serverRef;
    if (!command.connection.SendPacket(FPMsgInfo(kFPKQInfo, ref)))
        (void)command.connection.SendPacket(FPMsgInfo(kFPKQInfoFollowUp, ref));
}

// -- Marks of nodes, which an engine that displays a unit keeps as well

void commands::SendNodeFlags(ClientCommand& command) { (void)command.connection.SendPacket(FPMsgInfo(kFPNodeFlags, command.header.serverRef)); }

// Takes marks only from debuggers, not from clients that just display the panel: a marked node can stop the unit.
void commands::TakeNodeFlags(ClientCommand& command)
{
    enum { kMarks = 5, kEntrySize = 8 };  // place of the marks in a node's entry, and the entry's size
    DSHeader* const header = command.Space()->Header();
    const bool fits = command.data.size() == SizeOfNodeFlags(*header);
    if (!fits)
        DBG_REPORT(kDWarn, "# of NodeFlag not correct!");
    IDebugger* const debugger = fits && command.connection.Debugs() ? command.Unit()->GetDebugger() : nullptr;
    for (int32_t node = 1; debugger && header->debugTable && node < header->debugNodeCount; node++) {
        // The unit may have been waiting for the debugger since its launch.
        const NodeDebugFlags steps = debugger->IsSingleStepping() ? kNodeStep : kNodeUnmarked;
        const uint8_t wanted = command.data[size_t(node) * kEntrySize + kMarks] | steps, now = Component<IDebuggee>::Get().SStepFlag(header, node);
        // One mark at a time, because clones have some of the marks, too.
        for (const uint8_t mark : {kNodeStep, kNodeHilite, kNodeSignalBreak, kNodeBreak})
            if ((wanted ^ now) & mark)
                debugger->ChgDSNodeDBGFlagsFlags(node, mark, wanted & mark);
    }
    command.Reply(kFPNodeFlagsStatus, fits ? kNoErr : kFailureErr);
}

// -- Changes of objects that the client has, too. It may change only what it has open, and only if it operates or debugs the unit

// Returns whether a client may change the object. A debugger may change the units that it has, including one that only a call has shown
// it, and the other objects that it observes.
static bool MayChange(FPServerConnection& connection, uint32_t target)
{
    if (connection.Debugs()) {
        const RemoteObj* const object = RemoteObj::Find(target, reinterpret_cast<uint32_t>(connection.GetJQContext()));
        if (const auto* const unit = dynamic_cast<const RemoteKQObj*>(object))
            return connection.units.ServerRefnumOfKQ(unit->OwnerKQ());
        return object && object->ObservedByRChannel(&connection.GetRChannel());
    }
    return target && connection.units.Any([&](const ServedUnit& served) {
        const Gexon* const unit = UnitOfRefnum(served.ref);
        const FPObserver* const observer = unit && target == unit->m_execution.ServerRef() ? FindRemoteFPObserver(unit, &connection) : nullptr;
        return observer && observer->HasControl();
    });
}

// Returns whether operating a panel needs the method: it sets values, runs the unit, or signals that a user is present. Stopping the unit
// has a command of its own.
static bool IsForOperating(const RMethod& method)
{
    constexpr RemoteKQMethodID kMethods[] = {kUpdateDCOFromOpData, kOpValueUpdatePrivate, kSetDefaultValPrivate,
                                     kGoPrivate, kSetKQFreeRunPrivate, kSignalFPActivityPrivate};
    return std::ranges::count(kMethods, method.ID());
}

template <auto kTake> static void TakeChange(ClientCommand& command, size_t targetPlace)
{
    const bool isWhole = command.data.size() >= targetPlace + sizeof(uint32_t);
    const uint32_t target = isWhole ? ReadBE32(command.data.data() + targetPlace) : 0;
    if (!MayChange(command.connection, target)) {
        DBG_REPORT(kDWarnInternal, "Fail to resolve targetRef = " << DbgFmtHex(target));
        return;
    }
    ReceivedChanges changes(command.data, command.connection.GetJQContext(), command.connection.GetRChannel(),
                            command.connection.Debugs() ? nullptr : IsForOperating);
    const MgErr err = (changes.*kTake)();
    OrThrow(err == kMemErr ? err : kNoErr);
    if (err)
        DBG_REPORT(kDWarnInternal, "Invalid Method, err=" << err);
}

void commands::TakeTransaction(ClientCommand& command) { TakeChange<&ReceivedChanges::TakeTransaction>(command, 8); }
void commands::TakeMethod(ClientCommand& command) { TakeChange<&ReceivedChanges::TakeMethod>(command, 0); }
