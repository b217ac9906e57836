#include "panels/connection/FPConnWriteQueElm.h"
#include "net/ElementPool.h"
#include "panels/updates/RemoteChanges.h"
#include <algorithm>

static constinit ElementPool<sizeof(FPConnWriteQueElm), 64> gPool;

MgErr FPConnWriteQueElm::InitPool() { return gPool.Init(); }
void* FPConnWriteQueElm::operator new(size_t) { return gPool.New(); }
void FPConnWriteQueElm::operator delete(void* element) { gPool.Delete(element); }

// Returns whether the message is sent ahead of others, without waiting for an acknowledgement.
bool FPConnWriteQueElm::PassesOthers() const
{
    constexpr FPOpCode kAlways[] = {kFPClose, kFPDisconnect, kFPDisposeKQ, kFPAck, kFPKQClosed};
    return std::ranges::count(kAlways, m_message.opCode) > 0;
}

uint32_t FPConnWriteQueElm::DuplicateKey() const
{
    switch (m_message.opCode) {
    case kFPSetControlValues:
    case kFPControlValue:
    case kFPChartReset: return (uint32_t(m_message.Element()) * 0x9E3779B1 ^ m_message.serverRef) | 1;
    case kFPPanelActivity:
    case kFPKQState: return (m_message.serverRef ^ uint32_t(m_message.opCode) << 16) | 1;
    case kFPAck: return kFPAck;
    case kFPTransactionCommit: return KeyOfUpdate(m_message.transaction);
    case kFPAsyncMethodCall: return KeyOfUpdate(m_message.methodTarget, m_message.method);
    default: return 0;
    }
}

// Decides whether one of two messages can be dropped. Of two updates of one value the queued one is kept, since the value is fetched when
// it is sent. A state is sent after the messages that led to it.
bool FPConnWriteQueElm::IsDuplicate(const ConnWriteQueElm& element, bool* replaceOld) const
{
    const FPMsgInfo& queued = m_message;
    const FPMsgInfo& newer = static_cast<const FPConnWriteQueElm&>(element).m_message;
    const bool isSameElement = queued.serverRef == newer.serverRef && queued.Element() == newer.Element();
    *replaceOld = false;
    // The reset replaces the update, whose points it would remove; another update follows it.
    if (queued.opCode == kFPControlValue && newer.opCode == kFPChartReset)
        return *replaceOld = isSameElement;
    if (queued.opCode != newer.opCode)
        return false;
    switch (queued.opCode) {
    case kFPSetControlValues:
    case kFPControlValue: return isSameElement;
    case kFPPanelActivity:
    case kFPKQState: return *replaceOld = queued.serverRef == newer.serverRef;
    case kFPAck: return *replaceOld = true;  // each is sent ahead of all others, so the older one would arrive last
    case kFPTransactionCommit: return IsSameUpdate(queued.transaction, newer.transaction);
    case kFPAsyncMethodCall: return queued.methodTarget == newer.methodTarget && IsSameUpdate(queued.method, newer.method);
    default: return false;
    }
}

bool FPConnWriteQueElm::TakesOver(const ConnWriteQueElm& queued)
{
    const auto joined = JoinRunStates(static_cast<const FPConnWriteQueElm&>(queued).m_message.transaction.Get(), m_message.transaction.Get());
    if (joined)
        m_message.transaction = joined;
    return joined;
}
