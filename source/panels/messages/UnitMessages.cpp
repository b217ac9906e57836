/*
 * Builds the messages that bring units, their state and their values to clients, and passes each
 * to SendPacket. Most functions serve one connection and name the unit by its server refnum; their
 * errors go back to the caller, except in SendRefusal, which ends the connection itself.
 * SendProbeValues starts from a data space header instead and finds its connections through the
 * unit's viewers.
 */
#include "panels/messages/UnitMessages.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include <algorithm>

void SendRefusal(FPServerConnection& connection, uint32_t answeredSequence, MgErr why, const std::string& nameOrNone)
{
    FPMsgInfo message(kFPKQRefused);
    message.answers = answeredSequence;
    message.error = why;
    uint8_t text[256];
    StdStringToPStr(nameOrNone, text);
    // text is a Pascal string with its length in the first byte, which is sent too: a name of 5
    // characters takes 6 bytes, and an empty name still takes 1.
    if (const MgErr err = DSCopyBlockToHandle(message.data.Slot(), text, text[0] + 1u))
        connection.EndSoon(err);
    else
        (void)connection.SendPacket(std::move(message));  // SendPacket ends the connection if it fails
}

MgErr SendKQDownloadInfo(FPServerConnection& connection, uint32_t ref, uint32_t answeredSequence)
{
    FPMsgInfo message(kFPKQDownload, ref);
    message.answers = answeredSequence;
    const MgErr err = connection.SendPacket(std::move(message));
    // A debugger is registered only after the unit has been sent. After a failed send, for other
    // clients, or if ref no longer names a unit, the result of SendPacket is returned unchanged.
    Gexon* const unit = err || !connection.Debugs() ? nullptr : UnitOfRefnum(ref);
    return unit ? ObserveForDebugger(&connection.GetRChannel(), unit) : err;
}

MgErr SendKQState(FPServerConnection& connection, uint32_t ref) { return connection.SendPacket(FPMsgInfo(kFPKQState, ref)); }

static bool WantsValues(const FPServerConnection& connection, const DSHeader& header)
{
    return !connection.Debugs() || header.windowOpen || header.unit->m_execution.GetKQExecState() == kKQIdle;
}

MgErr SendAllControlValues(FPServerConnection& connection, uint32_t ref)
{
    const DataSpace* const space = TargetDSOfRefnum(ref);
    // Having nothing to send counts as success, so kNoErr doesn't tell the caller that values went
    // out.
    if (!space || !WantsValues(connection, *space->Header()))
        return kNoErr;
    MgErr err = kNoErr;
    for (int32_t element = 0; element < space->Header()->fpElementCount && !err; element++)
        err = connection.SendPacket(std::move(FPMsgInfo(kFPControlValue, ref).Saying(FPValueWords{element})));
    return err;
}

void SendProbeValues(const DSHeader& header, int32_t firstSignalOrNone, int32_t count)
{
    if (!header.windowOpen || firstSignalOrNone <= 0)
        return;
    ForEachViewer(header.unit, [&](const PanelViewer& viewer) {
        const FPServerConnectionPtr connection = viewer.debugs ? HeldFPConnection(viewer.connection) : nullptr;
        // The range is cut off at the end of the probe table: with afterProbeCount 10, first
        // signal 8 and count 5, only 8 and 9 are sent.
        for (int32_t i = 0; connection && i < std::min(count, header.afterProbeCount - firstSignalOrNone); i++) {
            FPMsgInfo message(kFPProbeValue, viewer.serverRef, viewer.clientRef);
            // A debugger that can't be sent messages is disconnected soon.
            (void)connection->SendPacket(std::move(message.Saying(FPProbeWords{firstSignalOrNone + i})));
        }
    });
}
