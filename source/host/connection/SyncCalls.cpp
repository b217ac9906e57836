// Questions to the development host.
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "exec/outside/NestedCall.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "server/refs/OnMainThread.h"
#include <algorithm>
#include <cstring>

static const char* NameOf(RTOpCode opCode)
{
    const char* const name = GetOpCodeName(opCode);
    return name ? name : "?";
}

static void ReportNoSlot(const RTConnection& connection, RTOpCode opCode)
{
    DBG_REPORT(kDWarn, "MakeSyncCallEx: No available slots for opcode " << opCode);
    for (const RTSyncCall& call : std::span(connection.syncCalls).first(4))
        DBG_REPORT(kDWarn, "sent:" << call.sequence << " " << call.opCode << "=" << NameOf(call.opCode) << ", waiting for " << call.awaited << "="
                                   << NameOf(call.awaited));
}

namespace {

struct SyncCallParam {
    std::shared_ptr<RTConnection> connection;
    RTSyncCall* call;
};

}  // namespace

static MgErr SyncCallIsReturned(void* argument, bool* done)
{
    const auto& param = *static_cast<SyncCallParam*>(argument);
    const bool isGone = !param.connection->Protocol();
    *done = isGone || param.call->returned;
    // An engine that is ending doesn't wait for a host.
    return isGone ? kNetTimeoutErr : !*done && IsMainLoopEnding() ? kStoppedErr : kNoErr;
}

MgErr MakeSyncCall(JQContext* context, const MsgInfo& message, RTOpCode awaited, OrNull<MgErr*> error, uint32_t size, OrNull<void*> result,
                   bool resultIsHandle)
{
    RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    if (!protocol)
        return kConnClosedErr;
    if (gInCommandAction && ThIsStartUpThread()) {
        DBG_REPORT(kDWarnInternal, "Should never make sync call from inside command action");
        return kConnClosedErr;
    }
    SyncCallParam param{HeldConnection(protocol), nullptr};
    if (!param.connection || !protocol->HasHost())  // a peer that hasn't identified itself as a host isn't asked
        return kConnClosedErr;
    {
        const ThMutexHolder holder(gRTRights);
        const auto free = std::ranges::find(param.connection->syncCalls, 0, &RTSyncCall::opCode);
        if (free != param.connection->syncCalls.end()) {
            *free = {message.sequence, message.opCode, awaited, false, kNoErr, size, result, resultIsHandle};
            param.call = &*free;
        }
    }
    if (!param.call) {
        ReportNoSlot(*param.connection, message.opCode);
        return kConnBusyErr;
    }
    const NestedCall othersGoOn;  // outside code can wait here on the main thread; other work for that thread is done meanwhile
    MgErr err = RTProtocolQueueMessage(protocol, message, param.connection.get());
    if (!err)
        err = RTProtocolWaitUntil(context, SyncCallIsReturned, &param);
    const ThMutexHolder holder(gRTRights);
    if (!err && error)
        *error = param.call->error;
    *param.call = {};
    return err;
}

MgErr RTProtocolWaitUntil(JQContext* context, WaitPredicate predicate, void* argument)
{
    constexpr uint32_t kStepMs = 10;
    RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    if (!protocol)
        return kNotConnectedErr;
    while (true) {
        bool done = false;
        const MgErr err = predicate(argument, &done);
        if (err || done)
            return err;
        if (!RTProtocolIsListed(protocol) || protocol->closingCode)
            return kNetTimeoutErr;
        if (ThIsStartUpThread()) {
            ThMsgPump(0);
            MessageConnection::ServeCalls();
            ProcessThreadOccurrences();
        }
        ThSleep(kStepMs);
    }
}

// Copies the answer's data to the caller. Call only with the answer to this call.
static void FillResult(RTSyncCall& call, const RTConnection& connection)
{
    const std::span<const uint8_t> tail = connection.Tail();
    if (call.result && call.resultIsHandle) {
        if (const MgErr err = DSSetHandleSize(call.result, tail.size()))
            call.error = err;
        else if (!tail.empty())
            memcpy(*static_cast<UHandle>(call.result), tail.data(), tail.size());
    } else if (call.result && connection.Header().opCode == kOpTwoButtonAlertAck) {
        memcpy(call.result, &connection.Header().dataWord, std::min<uint32_t>(call.size, sizeof connection.Header().dataWord));
    }
}

void ReceivedAck(RTConnection* connection)
{
    const RTCommandHeader& answer = connection->Header();
    const ThMutexHolder holder(gRTRights);
    for (RTSyncCall& call : connection->syncCalls) {
        if (!call.opCode || call.awaited != answer.opCode || call.sequence != answer.answers)
            continue;
        call.error = answer.error;
        FillResult(call, *connection);
        call.returned = true;
        return;
    }
}

// -- Dialogs of programs. No thread waits here: each program continues when its answer arrives

void RTEmbConnection::FinishDialog(uint32_t sequence, int32_t buttonOrNone)
{
    const auto dialog = dialogs.extract(sequence);
    if (!dialog)
        return;
    dialog.mapped()->TakeAnswer(std::max(buttonOrNone, 0));
    dialog.mapped()->Finish();
}

void RTEmbConnection::FinishDialogs()
{
    while (!dialogs.empty())
        FinishDialog(dialogs.begin()->first, 0);
}
