#include "host/RTEmbExecBehavior.h"
#include "components/IRemotePanel.h"
#include "core/DebugStream.h"
#include "host/notices/EmbeddedFPObserver.h"
#include "platform/Host.h"
#include <new>

MgErr RTExecBehavior::Initialize(JQContext* context, int32_t, int32_t unused2)
{
    m_context = context;
    const MgErr err = m_protocol ? m_protocol->Init(this, unused2) : kNoErr;
    return err == kForbiddenErr ? kNoErr : err;
}

MgErr RTExecBehavior::Uninitialize()
{
    if (m_protocol) {
        (void)RTProtocolDisconnect(m_protocol.get(), false);
        (void)m_protocol->unInit();
        m_protocol = nullptr;
    }
    return kNoErr;
}

// Reads the setting once for the whole process.
static bool IsProtocolOff()
{
    static const bool isOff = [] {
        constexpr uint32_t kNoHostProtocol = 1;
        const bool off = GetQuormexRTBehaviors() & kNoHostProtocol;
        if (off)
            DBG_REPORT(kDPrintf, "RTEmbProtocol::Init: RT protocol disabled via fq_emb");
        return off;
    }();
    return isOff;
}

MgErr RTEmbProtocol::Init(RTExecBehavior* behavior, int32_t)
{
    if (!behavior->Context()) {
        DBG_REPORT(kDWarnInternal, "RT Protocol is initialized with null JQContext");
        return kNoProtocolContextErr;
    }
    SetContext(behavior->Context());
    return IsProtocolOff() ? kForbiddenErr : InitFPProtoServer();
}

MgErr RTEmbProtocol::unInit()
{
    CloseListener();
    return kNoErr;
}

MgErr RTEmbProtocol::GetJQRTHostIP(uint32_t* ip) const
{
    if (!ip)
        return kArgErr;
    *ip = m_hostIP;
    return *ip ? kNoErr : kNotConnectedErr;
}

FPObserver* RTEmbExecBehavior::GenerateLocalFPObserver(Gexon* unit)
{
    const RTProtocol* const protocol = GetRTProtocol();
    if (protocol && protocol->HasHost())
        return new (std::nothrow) RJQEmbeddedFPObserver(unit);
    return Component<IRemotePanel>::Get().NewLocalFPObserver();
}
