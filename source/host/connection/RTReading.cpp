// Reads the host's commands, which are carried out one after the other.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/memory/MemoryManager.h"
#include "host/connection/RTProtocol.h"

std::span<uint8_t> RTConnection::HeaderPlace()
{
    return {reinterpret_cast<uint8_t*>(&m_received), m_established ? sizeof m_received.command : sizeof m_received.establish};
}

void RTConnection::RefuseBody()
{
    DBG_REPORT(kDWarn, "There is no memory for a message of " << m_received.command.tailLength << " bytes from the host");
    End(kMemErr);
}

// Handles one message. The next one is read only after all work that this one has posted: otherwise, of "reset, run" the second would be
// done first.
bool RTConnection::HandleMessage(OrNull<UHandle> body)
{
    int32_t readsOn = 0;
    const MgErr err = CodeOf([&] {
        const Temporarily tail(&m_tail, body ? std::span<const uint8_t>(*body, DSGetHandleSize(body)) : std::span<const uint8_t>());
        readsOn = m_established ? CommandAction(kNoErr) : EstablishAction(kNoErr);
        return kNoErr;
    });
    if (err)
        End(err);
    else if (readsOn)
        ListenLater();
    return false;
}

void RTConnection::End(MgErr why)
{
    if (why != kConnClosedErr)
        DBG_REPORT(kDPrintf, "RJQReadPendingMsges Fails err = " << why);
    if (m_protocol)
        (void)m_protocol->CleanUpConnection(m_established);  // otherwise the peer hasn't identified itself as a host
}
