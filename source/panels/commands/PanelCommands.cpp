// Commands of clients about panels: open and close them, take control, and operate them.
#include "components/IFrontPanelExec.h"
#include "context/ContextApi.h"
#include "exec/calls/CallChain.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "panels/commands/ClientCommand.h"
#include "panels/connection/FPConnWriteQueElm.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/serving/OpenPanel.h"
#include "panels/units/DSPackage.h"
#include "panels/updates/ExtraDCOInfo.h"
#include "panels/viewers/PanelControl.h"
#include "units/Gexon.h"

// -- Opening and closing

void commands::RequestPanel(ClientCommand& command)
{
    // A refusal names the sequence number and the text of the request, since there may be no open
    // unit to refer to.
    if (const MgErr err = command.RunAtRootLevel(OpenPanel))
        SendRefusal(command.connection, command.header.sequence, err, command.Text());
}

void commands::ClosePanel(ClientCommand& command)
{
    const uint32_t ref = command.header.serverRef;
    (void)command.connection.CloseKQForConnection(ref);
    // Messages still waiting for this panel are of no use once it is closed. This comes after
    // closing, so that whatever was queued up to then is removed, too. Messages about other units
    // stay.
    command.connection.Queue().RemoveIf([=](const ConnWriteQueElm& waiting) {
        // The cast isn't checked at run time, so this queue may hold only elements of type
        // FPConnWriteQueElm.
        return static_cast<const FPConnWriteQueElm&>(waiting).Message().serverRef == ref;
    });
}

// -- Running the unit

static void RunIfIdle(Gexon* unit)
{
    // A unit that isn't idle, or that has kKQNoPatching set, is left alone without telling the
    // client.
    if (unit->m_execution.GetKQExecState() != kKQIdle || unit->m_instrState & kKQNoPatching)
        return;
    if (const MgErr err = ContextRunKQ(unit, 0, false, 0))
        DBG_REPORT(kDPrintf, unit << " can't be run for a panel client, err=" << err);
}

void commands::Run(ClientCommand& command) { RunIfIdle(command.Unit()); }

void commands::RunContinuously(ClientCommand& command)
{
    // The unit is used without a null check, here and in other commands below. This relies on the
    // rights in the command list, which demand an open unit with a data space.
    KQExecutionInterface& execution = command.Unit()->m_execution;
    const bool isAtRest = IsAtRest(execution.GetKQExecState());
    // For a unit at rest this turns free running on, whatever the setting was, and then starts it.
    // For a running unit it toggles: on becomes off, off becomes on. The state is read beforehand
    // because RunIfIdle may change it.
    execution.SetKQFreeRun(isAtRest || !execution.GetKQFreeRun());
    if (isAtRest)
        RunIfIdle(command.Unit());
}

static void AbortNow(ClientCommand& command)
{
    // Limits the choice of what to stop to programs whose units this client may operate, so that a
    // caller outside its reach isn't stopped along with the unit.
    const auto mayStop = [&](DataSpace* program) { return MayOperate(command.connection, program->Header()->unit); };
    // This runs later than the command arrived. By then the unit may have lost its data space or
    // become idle, so both are checked again.
    if (command.Space() && command.Unit()->m_execution.GetKQExecState() != kKQIdle)
        (void)ContextResetKQ(WhatToStop(command.Space(), mayStop), 0);
}

void commands::Abort(ClientCommand& command)
{
    if (const MgErr err = command.RunLater(AbortNow, Disturbs::kNothing))
        DBG_REPORT(kDWarn, "A unit can't be stopped for a panel client, err=" << err);
}

// -- Operating its panel

void commands::SetControlValue(ClientCommand& command)
{
    const auto [element, length, charts] = command.header.Words<FPValueWords>();
    IFrontPanelExec& panels = Component<IFrontPanelExec>::Get();
    // The earlier value is put back afterwards, rather than 0, so that an update within another
    // user action doesn't end that action's mark.
    const int32_t before = panels.GetUserActionGlobal();
    panels.SetUserActionGlobal(1);
    FinishUserUpdateDCODisplay(command.Space(), {element, length, charts}, command.data);
    panels.SetUserActionGlobal(before);
}

void commands::RequestControl(ClientCommand& command) { (void)RequestPanelControl(command.connection, command.Unit()); }
void commands::ReleaseControl(ClientCommand& command) { ReleasePanelControl(command.connection, command.Unit()); }

void commands::AcceptControl(ClientCommand& command)
{
    PanelControlAccepted(command.connection, command.Unit());
    // Acceptance of the last unit sent to a debugger shows that the others have been dealt with,
    // so the end of the list is announced now.
    if (command.connection.Debugs() && command.header.serverRef == command.connection.lastUnit)
        SayThatAllHaveCome(command.connection);
}

void commands::NoteActivity(ClientCommand& command) { command.Unit()->m_execution.SignalFPActivity(); }

void commands::SetAllDefaults(ClientCommand& command)
{
    // A failure is only logged; the client gets no reply to this message.
    if (const MgErr err = CodeSetAllDfltsMsg(command.Space(), command.header.Words<FPDefaultsWords>().direction))
        DBG_REPORT(kDPrintf, "A unit's values can't be set to their defaults, err=" << err);
}

void commands::ClearChart(ClientCommand& command)
{
    const auto [element, chart, isReady] = command.header.Words<FPChartWords>();
    ClearChartHistory(command.Space(), element, chart);
}
