/*
 * Holds one client of the feed module and passes calls on to it. The constructor either obtains a
 * client or records why there is none, and later calls then return kNoClientResult. The module
 * counts references to this object, and the last Release gives up the client before the object is
 * deleted.
 */
#include "variables/feeds/FeedlinkBaseClass.h"
#include "core/DebugStream.h"
#include "variables/feeds/KavloSession.h"

FeedlinkBaseClass::FeedlinkBaseClass()
{
    const FeedModule* const module = gFeedModule.Get(&m_constructionError);
    if (!module)
        return;
    constexpr int32_t kMagic = 12345;
    const int32_t result = CallModule([&] { return module->createInstance(nullptr, kMagic, &m_client, 0); }, kFailedResult);
    if (result < 0)
        m_client = nullptr;
    // A call that succeeds but delivers no client is a failure too.
    if (!m_client)
        m_constructionError = result < 0 ? FeedlinkHResultToMgErr(result) : kFailureErr;
    m_isNewModule = IsNewFeedModule(*module);
}

int32_t FeedlinkBaseClass::QueryInterface(const _GUID& id, void** object)
{
    constexpr _GUID kOtherForm = {0, 0, 0, {0, 0xC0, 0, 0, 0, 0, 0, 0x46}};
    if (id != IID_IUnknown && id != kOtherForm)
        return kFailedResult;
    *object = this;
    return 0;
}

uint32_t FeedlinkBaseClass::Release()
{
    const uint32_t left = CountRelease();
    if (left)
        return left;
    ReleaseClient();
    delete this;
    return 0;
}

// Clears m_client only after the release, because callbacks use the client until then.
void FeedlinkBaseClass::ReleaseClient()
{
    const DeviceCall scope;
    if (m_client)
        (void)CallModule([&] { return m_client->Release(); }, 0);
    m_client = nullptr;
}

int32_t FeedlinkBaseClass::OnDataUpdated(int32_t context, OrNull<const IFlexData*> value)
{
    DBG_REPORT(kDPrintf, "OnDataUpdated[" << context << "] TopType[" << DbgFmtHex(value ? value->GetTopType() : 0, "0x%08x") << "]\n");
    return 0;
}

int32_t FeedlinkBaseClass::GetUserSession(const IFQStr*, const IFQStr*, IUnknown** session)
{
    *session = GetKavloSession();
    return 0;
}

int32_t FeedlinkBaseClass::ConnectTo(const IFQStr* url, uint32_t access, int32_t reserved)
{
    // The callback is set first, so that the module can report from the very start of the
    // connection. If that fails, no connection is attempted.
    const int32_t result = SetCallback(0, this);
    return result < 0 ? result : Ask(&IFeedlinkClient::ConnectTo, url, access, reserved);
}

int32_t FeedlinkBaseClass::Disconnect()
{
    // Removed only after the request to disconnect, whose result is the one returned.
    const int32_t result = AskToDisconnect();
    (void)SetCallback(0, nullptr);
    return result;
}

int32_t FeedlinkBaseClass::SetBuffering(int32_t maxBytes, int32_t maxPackets)
{
    // A module that isn't new is not asked, and the result is the same as without a client.
    return m_isNewModule ? Ask(&IFeedlinkClient::SetBuffering, maxBytes, maxPackets) : kNoClientResult;
}
