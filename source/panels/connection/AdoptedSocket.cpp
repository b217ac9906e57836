#include "panels/connection/AdoptedSocket.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "net/AccessQuestions.h"
#include "net/JQSocket.h"
#include "net/NConn.h"
#include "panels/serving/FPServerConnection.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cerrno>
#include <deque>

namespace {

struct Releases {
    void operator()(FPPAdoptedConn* adopted) const { adopted->Release(); }
};
using AdoptedConnPtr = std::unique_ptr<FPPAdoptedConn, Releases>;

class FPPAdoptedSocket final : public JQSocket {
public:
    explicit FPPAdoptedSocket(AdoptedConnPtr adopted) : JQSocket(adopted->Descriptor()), m_adopted(std::move(adopted)) {}
    ~FPPAdoptedSocket() override { (void)CloseSock(); }

    int32_t CloseSock() override
    {
        (void)TakeFd();  // the module closes the socket, and its number may then belong to another one
        m_adopted = nullptr;
        return 0;
    }
    int32_t Recv(void* data, int32_t size) override { return Note(m_adopted->Receive(static_cast<char*>(data), size)); }
    bool MayKeepBytes() const override { return true; }  // the module that decrypts gets the bytes in blocks
    int32_t Send(const void* data, int32_t size) override { return Note(m_adopted->Send(static_cast<const char*>(data), size)); }
    int32_t SetNonBlocking() override { return m_adopted->SetBlocking(0) ? EOPNOTSUPP : 0; }
    int32_t GetSockError() const override { return m_error; }

private:
    int32_t Note(int32_t result)
    {
        m_error = result == -1 ? EWOULDBLOCK : result < 0 ? -result : 0;
        return result < 0 ? -1 : result;
    }

    AdoptedConnPtr m_adopted;
    int32_t m_error = 0;
};

}  // namespace

static NCAddr PeerOf(FPPAdoptedConn& adopted)
{
    uint8_t text[256];
    StdStringToPStr(adopted.Address() ? adopted.Address() : "", text);
    NCAddr peer{};
    if (!text[0] || NCStrToIPs(text, &peer.ip))
        peer.ip = 0;
    peer.port = uint16_t(adopted.Port());
    return peer;
}

// Checks a client against the current access list. Looking up names takes seconds, so `then` is called afterwards, unless the client has
// disconnected. A client whose rights can't be found is disconnected, too.
using Then = void (*)(FPServerConnection& client);

template <class Ask> static MgErr OrEnd(FPServerConnection& client, Ask ask)
{
    const LettingGo reserve;  // a client that already shows a panel doesn't lose it because memory is short
    const MgErr err = CodeOf(ask);
    if (err)
        client.EndSoon(err);
    return err;
}

static void FindRightToControl(const FPServerConnectionPtr& connection, Then then)
{
    AskWhetherPanelClientMayControl(connection->Peer().ip, [then, client = std::weak_ptr(connection)](bool isAllowed) {
        if (const FPServerConnectionPtr still = client.lock()) {
            still->rights.controls = isAllowed;
            then(*still);
        }
    });
}

static MgErr FindRights(const FPServerConnectionPtr& connection, Then then)
{
    const auto answer = [then, client = std::weak_ptr(connection)](bool isAllowed) {
        if (const FPServerConnectionPtr still = client.lock()) {
            still->rights.watches = isAllowed;
            (void)OrEnd(*still, [&] { FindRightToControl(still, then); });
        }
    };
    return OrEnd(*connection, [&] { AskWhetherPanelClientMayWatch(connection->Peer().ip, answer); });
}

void FindRightsOfPanelClients()
{
    const LettingGo reserve;  // a client that may no longer watch has to be disconnected
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        if (!connection->Debugs())
            (void)FindRights(connection, [](FPServerConnection&) {});
}

static MgErr FPPTakeOverConnection(AdoptedConnPtr adopted)
{
    const NCAddr peer = PeerOf(*adopted);
    uint32_t socket = 0;
    if (const MgErr err = NCAdoptSocket(std::make_unique<FPPAdoptedSocket>(std::move(adopted)), &socket))
        return err;
    const FPServerConnectionPtr connection = NewFPServerConnection(gFP, peer, socket, false);
    if (!connection)
        return kMemErr;
    constexpr int32_t kOn = 1;
    if (NCSetOption(socket, kNCNoDelay, &kOn))
        DBG_REPORT(kDWarnInternal, "FPPTakeOverConnection: NCSetOption failed.");
    return FindRights(connection, [](FPServerConnection& client) { client.Listen(); });
}

namespace {

// Connections that the main loop hasn't taken over yet. They are released when the module ends, too.
class Arrivals {
public:
    void Add(AdoptedConnPtr&& adopted)  // throws std::bad_alloc
    {
        const std::lock_guard hold(m_lock);
        m_adopted.push_back(std::move(adopted));
    }
    AdoptedConnPtr TakeFirst()  // null if there is none
    {
        const std::lock_guard hold(m_lock);
        if (m_adopted.empty())
            return nullptr;
        AdoptedConnPtr first = std::move(m_adopted.front());
        m_adopted.pop_front();
        return first;
    }
    AdoptedConnPtr Take(const FPPAdoptedConn* adopted)  // null if it has been taken already
    {
        const std::lock_guard hold(m_lock);
        const auto found = std::ranges::find(m_adopted, adopted, &AdoptedConnPtr::get);
        if (found == m_adopted.end())
            return nullptr;
        AdoptedConnPtr taken = std::move(*found);
        m_adopted.erase(found);
        return taken;
    }
    void Clear()
    {
        while (TakeFirst()) {}
    }

private:
    Lock<"adopted connections"> m_lock;
    std::deque<AdoptedConnPtr> m_adopted;
};

Arrivals& TheArrivals()
{
    static Arrivals& arrivals = *new Arrivals;
    return arrivals;
}

}  // namespace

static void TakeOver()
{
    while (AdoptedConnPtr adopted = TheArrivals().TakeFirst())
        if (const MgErr err = CodeOf([&] { return FPPTakeOverConnection(std::move(adopted)); }))
            DBG_REPORT(kDPrintf, "FPPAdoptConnection: a panel client is lost, err=" << err);
}

int32_t FPPAdoptConnection(FPPAdoptedConn* connection)
{
    if (!connection)
        return kArgErr;
    AdoptedConnPtr held(connection);
    return CodeOf([&] {
        TheArrivals().Add(std::move(held));
        const MgErr err = PostWork<TakeOver>({});
        return err && TheArrivals().Take(connection) ? err : kNoErr;  // otherwise the main loop has taken it together with another one
    });
}

static void EndAdoptedConns()
{
    TheArrivals().Clear();
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        if (!connection->Debugs())
            EndWithGoodbye(*connection);
}

static void EndForWaiting(std::unique_ptr<std::shared_ptr<ThEventRec>> waits)
{
    EndAdoptedConns();
    ThEventSignal(waits->get());
}

MgErr ReleaseAdoptedConns()
{
    if (ThIsStartUpThread())
        return EndAdoptedConns(), kNoErr;
    constexpr int32_t kPatienceMs = 10000;
    ThEvent made = nullptr;
    if (const MgErr err = ThEventCreate(&made, 0, 0))
        return err;
    const std::shared_ptr<ThEventRec> event(made, ThEventDestroy);
    auto posted = std::make_unique<std::shared_ptr<ThEventRec>>(event);  // the main loop may handle it after the caller has stopped waiting
    if (const MgErr err = PostWork<EndForWaiting>({}, std::move(posted)))
        return err;
    return ThEventWaitWithTimeout(event.get(), kPatienceMs);
}
