// A message is read in two steps: its header, and as many bytes as that announces.
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "headless/interfaces/IJQMain.h"
#include "host/connection/RTProtocol.h"
#include "net/NConn.h"
#include <utility>

// Far more than this engine could load.
constexpr uint32_t kLongestTail = 256 << 20;
// A host that sends commands and reads no answers is not listened to while so many wait for it.
constexpr int32_t kManyMessages = 256;
// Who connects and says nothing would keep the real host out for ever.
constexpr int32_t kEstablishMs = 60000;

MgErr RJQReadPendingMsges(RTProtocol* protocol)
{
    RTConnection* const connection = protocol->ListedConnection();
    if (!connection)
        return kNotConnectedErr;
    if (protocol->state >= RTProtocol::kAccepted)
        return connection->ReadHeader();
    (void)protocol->CleanUpConnection(true);
    return kNotConnectedErr;
}

MgErr RTConnection::ReadHeader()
{
    if (m_reading) {
        DBG_REPORT(kDWarn, "StartHeaderRead: bad state");
        return kFailureErr;
    }
    return m_established ? Read(&m_received.command, sizeof m_received.command, -1, &RTConnection::TakeHeader)
                         : Read(&m_received.establish, sizeof m_received.establish, kEstablishMs, &RTConnection::TakeEstablishHeader);
}

// The step follows at once, or with the callback.
MgErr RTConnection::Read(void* to, uint32_t size, int32_t limitMs, Step next)
{
    const auto held = shared_from_this();
    m_reading = true;
    m_next = next;
    auto count = int32_t(size);
    const MgErr err = NCReadTimed(m_socket, to, &count, limitMs, ReadCallBack, 0, kReadAllOrNone);
    if (err != kInProgressErr)
        ReadComplete(err);
    return err;
}

void RTConnection::ReadCallBack(NCEvt* event, uint32_t socket)
{
    if (const auto connection = FindRTConnection(socket))
        connection->ReadComplete(event->err);
}

void RTConnection::ReadComplete(MgErr err)
{
    m_reading = false;
    if (err) {
        DBG_REPORT(kDPrintf, "RJQReadPendingMsges Fails err = " << err);
        if (m_protocol)
            (void)m_protocol->CleanUpConnection(true);
    } else if ((this->*std::exchange(m_next, nullptr))()) {
        ArmNextRead();
    }
}

int32_t RTConnection::TakeEstablishHeader() { return EstablishAction(kNoErr); }

int32_t RTConnection::TakeHeader()
{
    const uint32_t length = m_received.command.tailLength;
    if (!length)
        return TakeTail();
    const MgErr err = length > kLongestTail                           ? kMemErr
                      : length > DSGetHandleSize(m_receiveHandle) ? DSSetHandleSize(m_receiveHandle, length)
                                                                  : kNoErr;
    if (err) {
        DBG_REPORT(kDWarn, "There is no memory for a message of " << length << " bytes from the host");
        (void)m_protocol->CleanUpConnection(true);
        return 0;
    }
    (void)Read(*m_receiveHandle, length, -1, &RTConnection::TakeTail);
    return 0;
}

void RTConnection::ReadOn()
{
    if (m_readHeldBack && Queue().Count() <= kManyMessages)
        ArmNextRead();
}

static constinit int32_t gReadsDue = 0;

bool RJQReadIsDue() { return gReadsDue > 0; }

// The protocol may have another connection by then.
static void ReadAgain(void* object, void* socket, void*, void*)
{
    --gReadsDue;
    auto* const protocol = static_cast<RTProtocol*>(object);
    const auto connection = FindRTConnection(reinterpret_cast<uint32_t>(socket));
    if (!connection || connection->Protocol() != protocol)
        return;
    const MgErr err = RJQReadPendingMsges(protocol);
    if (err && err != kInProgressErr)
        (void)RTProtocolDisconnect(protocol, true);
}

// The main loop does it, also while a command or a call to the host waits in a nested loop: commands never overlap, and a host
// that sends much doesn't keep other events waiting.
void RTConnection::ArmNextRead()
{
    if (std::exchange(skipNextReadEvent, false) || !m_protocol)
        return;
    m_readHeldBack = Queue().Count() > kManyMessages;
    if (m_readHeldBack)
        return;
    PostedCall call{ReadAgain, {m_protocol, reinterpret_cast<void*>(m_socket)}};
    call.loopKind = 0;
    call.level = PostLevel::kAny;
    if (Component<IJQMain>::Get().WPostUserProc(call))
        (void)m_protocol->CleanUpConnection(true);
    else
        ++gReadsDue;
}
