#include "host/messages/RTConnWriteQueElm.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "net/ElementPool.h"
#include "panels/updates/RemoteChanges.h"

using namespace fq::jq::remoteobject;

static constinit ElementPool<sizeof(RTConnWriteQueElm), 64> gPool;

MgErr RTConnWriteQueElm::InitPool() { return gPool.Init(); }
void* RTConnWriteQueElm::operator new(size_t) { return gPool.New(); }
void RTConnWriteQueElm::operator delete(void* element) { gPool.Delete(element); }

uint32_t RTConnWriteQueElm::DuplicateKey() const
{
    switch (m_message.opCode) {
    case kOpClearChartHistory:
    case kOpScheduleUpdateDCODisplay: return (m_message.args[0] * 0x9E3779B1 ^ m_message.targetChannel) | 1;
    case kOpSetKQState:
    case kOpAutoProbeVal: return (m_message.args[0] * 0x9E3779B1 ^ m_message.targetChannel ^ uint32_t(m_message.opCode) << 16) | 1;
    case kOpRTransaction: return KeyOfUpdate(m_message.transaction);
    case kOpRAsyncMethod: return KeyOfUpdate(m_message.methodTarget, m_message.method);
    case kOpPingFromEJQ: return m_message.args[0];
    default: return 0;
    }
}

// Returns whether two messages update the same value or state. One of them is enough, because the value is fetched when the message is
// sent.
bool RTConnWriteQueElm::IsDuplicate(const ConnWriteQueElm& element, bool* replaceOld) const
{
    const MsgInfo& queued = m_message;
    const MsgInfo& newer = static_cast<const RTConnWriteQueElm&>(element).m_message;
    const bool isSameElement = queued.targetChannel == newer.targetChannel && queued.args[0] == newer.args[0];
    *replaceOld = false;
    // The reset replaces the update, whose points it would remove; another update follows it.
    if (queued.opCode == kOpScheduleUpdateDCODisplay && newer.opCode == kOpClearChartHistory)
        return *replaceOld = isSameElement;
    if (queued.opCode != newer.opCode)
        return false;
    switch (queued.opCode) {
    case kOpSetKQState:
    case kOpScheduleUpdateDCODisplay:
    case kOpAutoProbeVal: return isSameElement;
    case kOpRTransaction: return IsSameUpdate(queued.transaction, newer.transaction);
    case kOpPingFromEJQ: return *replaceOld = true;  // the answer to the later ping covers the earlier one, too
    case kOpRAsyncMethod: return queued.methodTarget == newer.methodTarget && IsSameUpdate(queued.method, newer.method);
    default: return false;
    }
}

bool RTConnWriteQueElm::TakesOver(const ConnWriteQueElm& queued)
{
    const auto joined = JoinRunStates(static_cast<const RTConnWriteQueElm&>(queued).m_message.transaction.Get(), m_message.transaction.Get());
    if (joined)
        m_message.transaction = joined;
    return joined;
}

// Returns whether a transaction may be sent in one packet with the ones before it. Values of the setting: 0 never, 1 always, 2 if both are
// of one kind, above 2 only transactions of that kind.
bool RTConnWriteQueElm::MayFollow(const RTransaction& newer) const
{
    static const int32_t mode = ReadSetting("CoalesceRTTransaction");
    const RTransaction* const first = m_message.opCode == kOpRTransaction ? m_message.transaction.Get()
                                      : m_message.opCode == kOpRTxList    ? m_message.transactions.front().Get()
                                                                          : nullptr;
    if (!first || !mode)
        return false;
    if (mode == 1)
        return true;
    return first->TxID() == newer.TxID() && (mode == 2 || int32_t(newer.TxID()) == mode);
}

bool RTConnWriteQueElm::Coalesce(ConnWriteQueElm& element)
{
    constexpr size_t kMostTogether = 256;  // limits the size of a packet, which is built in one go
    MsgInfo& newer = static_cast<RTConnWriteQueElm&>(element).m_message;
    if (newer.opCode != kOpRTransaction || !newer.transaction || m_message.transactions.size() >= kMostTogether || !MayFollow(*newer.transaction))
        return false;
    try {
        if (m_message.opCode == kOpRTransaction) {
            m_message.transactions.push_back(m_message.transaction);
            m_message.transaction = nullptr;
            m_message.opCode = kOpRTxList;
        }
        m_message.transactions.push_back(newer.transaction);
        return true;
    } catch (const std::bad_alloc&) {
        return false;  // if memory is short, each is sent separately
    }
}
