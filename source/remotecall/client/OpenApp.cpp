#include "remotecall/client/OpenApp.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "remotecall/client/ProxyApp.h"
#include "text/strings/StringUtils.h"

// -- Opening an application that is already connected

namespace {

// Checks an existing connection by a ping, because the peer may have vanished unnoticed.
class ValidateCachedAppRefAsyncRef final : public GetAppAsyncRef {
public:
    using GetAppAsyncRef::GetAppAsyncRef;
    ~ValidateCachedAppRefAsyncRef() override { OccurWaitDispose(&m_timer); }
    const char* GetClassString() const override { return "ValidateCachedAppRefAsyncRef"; }

    MgErr Start(ClientConnection& connection, int32_t timeoutMs)
    {
        const uint32_t cookie = GetCookie();
        if (!cookie)  // without a cookie neither the answer nor the timer would find the request
            return kMemErr;
        if (const MgErr err = OccurWaitCreate(&m_timer, IsUnanswered, reinterpret_cast<void*>(cookie)))
            return err;
        const MgErr err = OccurWaitStart(&m_timer, timeoutMs);
        return err ? err : connection.SendSimpleMessage(kTSPingSend, cookie);
    }

private:
    static void IsUnanswered(void* cookie)
    {
        const AsyncRef* const request = FindByCookie(uint32_t(reinterpret_cast<uintptr_t>(cookie)));
        if (const auto connection = request ? static_cast<ProxyApp*>(request->apro)->Connection() : nullptr)
            connection->Doubt();
        ProxyApp::TimeIsUp(cookie);
    }

    OccurWait m_timer = {};
};

}  // namespace

static ProxyApp* FindConnected(const JQContext* context, const NCAddr& peer)
{
    CookieList refs;
    (void)gAppRefJar.GetCookieList(refs);
    for (int32_t i = 0; i < refs.Count(); i++) {
        AppRefCore* const app = ResolveJQAppRef(refs.At(i));
        if (!app || app->IsThisApp() || app->GetContext() != context)
            continue;
        auto* const proxy = static_cast<ProxyApp*>(app);
        if (const auto connection = proxy->Connection(); connection && !connection->IsDoubted() && NCAddrEqual(&proxy->Peer(), &peer))
            return proxy;
    }
    return nullptr;
}

static MgErr OpenAgain(ProxyApp* app, int32_t timeoutMs, uint32_t* ref, GetAppAsyncRef** async)
{
    const auto connection = app->Connection();
    std::unique_ptr<GetAppAsyncRef> request;
    if (connection->IsOpening()) {
        request = std::make_unique<GetAppAsyncRef>(app, *ref);
    } else {
        auto validation = std::make_unique<ValidateCachedAppRefAsyncRef>(app, *ref);
        OrThrow(validation->Start(*connection, timeoutMs));
        request = std::move(validation);
    }
    *async = request.get();
    AddAsyncRef(request.release());
    return kInProgressErr;
}

// -- Opening an application for the first time

static MgErr OpenFirst(ProxyApp* app, const std::string& machine, int32_t timeoutMs, uint32_t* ref, GetAppAsyncRef** async)
{
    auto request = std::make_unique<GetAppAsyncRef>(app, *ref);
    const auto connection = NewConnection<ClientConnection>(machine, app->Peer(), timeoutMs, app);
    if (!connection)
        return kMemErr;
    app->SetConnection(*connection);
    const MgErr err = connection->Connect();
    if (err != kInProgressErr)
        return err;
    *async = request.get();
    AddAsyncRef(request.release());
    return err;
}

MgErr NewAppRefObjByTCP(JQContext* context, OrNull<ConstPStr> machineOrOwn, uint16_t port, int32_t timeoutMs, uint32_t* ref, OrNull<PStr>,
                        GetAppAsyncRef** async, uint32_t ip)
{
    *ref = kLocalAppRef;
    if (!machineOrOwn || !machineOrOwn[0])
        return kNoErr;
    *ref = 0;
    if (!async)
        return kArgErr;
    *async = nullptr;
    if (const MgErr err = InitConnections())
        return err;
    const std::string name = StdStringFromPStr(machineOrOwn);
    NCAddr peer{};
    NCInitIPAddr(&peer, port);
    peer.ip = ip;
    if (const MgErr err = ip ? kNoErr : NCStrToIPs(machineOrOwn, &peer.ip)) {
        DBG_REPORT(kDPrintf, "NewAppRefObjByTCP: bad machine name (\"" << name.c_str() << "\"), err=" << err);
        return err;
    }
    return CodeOf([&] {
        ProxyApp* const known = FindConnected(context, peer);
        ProxyApp* const app = known ? known : new ProxyApp(context, name, peer);
        const ProxyApp::Inside inside(app);
        *ref = app->NewRefnum();
        const MgErr err = CodeOf([&] {
            OrThrow(*ref ? kNoErr : kMemErr);
            return known ? OpenAgain(app, timeoutMs, ref, async) : OpenFirst(app, name, timeoutMs, ref, async);
        });
        if (err != kInProgressErr)
            (void)app->ReleaseAppRef(std::exchange(*ref, 0));
        return err;
    });
}
