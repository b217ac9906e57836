// The servers that show an application to the network, and who may use them.
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/ContextHelpers.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "host/connection/RTProtocol.h"
#include "server/AccessSettings.h"
#include "server/AsyncRef.h"
#include "server/NetworkServers.h"
#include "server/properties/AppPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

static constexpr uint8_t kCaller[] = "\24Setting app property";

static IRemoteCallServer& Server() { return Component<IRemoteCallServer>::Get(); }
static IWebServerModule& WebServer() { return Component<IWebServerModule>::Get(); }
static IPanelServer& Panels() { return Component<IPanelServer>::Get(); }

// -- The server of remote calls. A port that a client sets holds for this run; the settings keep their own.

namespace {

class PortForNow {
public:
    explicit PortForNow(ContextConfig& config) : m_config(config), m_configured(config.tcpPort)
    {
        if (config.tcpPortOverride >= 0)
            config.tcpPort = config.tcpPortOverride;
    }
    ~PortForNow() { m_config.tcpPort = m_configured; }
    PortForNow(const PortForNow&) = delete;
    PortForNow& operator=(const PortForNow&) = delete;

private:
    ContextConfig& m_config;
    const int32_t m_configured;
};

}  // namespace

static void EnableServer(ThisApp& app, ValueCell value)
{
    ContextConfig& config = app.GetContext()->Config();
    const PortForNow port(config);
    OrThrow(Server().SetServerStatus(app.GetContext(), value.IsTrue()));
    config.tcpEnabled = value.IsTrue();
}

static void ReadPort(ThisApp& app, ValueCell value)
{
    const ContextConfig& config = app.GetContext()->Config();
    const uint32_t listening = Server().ListeningPort(app.GetContext());
    value.PutNumber(listening ? listening : uint16_t(config.tcpPortOverride >= 0 ? config.tcpPortOverride : config.tcpPort));
}

static void WritePort(ThisApp& app, ValueCell value)
{
    constexpr MgErr kOutOfRangeErr = 8;
    const auto port = value.As<uint32_t>();
    if (port > UINT16_MAX)
        throw JQExcept(kOutOfRangeErr, nullptr, _fileName_, __LINE__);
    JQContext* const context = app.GetContext();
    context->Config().tcpPortOverride = int32_t(port);
    if (!Server().ListeningPort(context))
        return;
    const PortForNow now(context->Config());
    OrThrow(Server().SetServerStatus(context, false));
    OrThrow(Server().SetServerStatus(context, true));
}

static void ReadServiceName(ThisApp& app, ValueCell value)
{
    value.PutText(TextOf(app.GetContext()->GetConfigLStrOrDefault()));
}

// SetServiceName takes over what it gets.
static void WriteServiceName(ThisApp& app, ValueCell value)
{
    LStrHandle name = nullptr;
    ValueCell(&name).PutText(value.Text());
    app.GetContext()->SetServiceName(name);
}

static void HasHost(ThisApp& app, ValueCell value)
{
    const RTProtocol* const protocol = app.GetContext()->GetRTProtocol();
    value.PutBool(protocol && RTProtocolIsListed(protocol) && protocol->ListedConnection());
}

// -- Access lists

static void WriteKQAccess(ThisApp& app, ValueCell value)
{
    ServerAccess& access = app.GetContext()->Config().kq;
    OrThrow(SetAppAccessList(value.Texts(), AccessListKind::kUnits, 182, &access.patterns, &access.list, gContextConfigDefaults.kq.patterns));
}

static void WriteTcpAccess(ThisApp& app, ValueCell value)
{
    ServerAccess& access = app.GetContext()->Config().tcp;
    OrThrow(SetAppAccessList(value.Texts(), AccessListKind::kHosts, 181, &access.patterns, &access.list, gContextConfigDefaults.tcp.patterns));
}

template <int32_t kNumber> static AccessSetting& WebAccess() { return *OrThrow(GetAccessSetting(kNumber)); }
template <int32_t kNumber> static void ReadWebAccess(ThisApp&, ValueCell value) { value.PutTexts(WebAccess<kNumber>().rules); }
template <int32_t kNumber, AccessListKind kKind> static void WriteWebAccess(ThisApp&, ValueCell value)
{
    AccessSetting& setting = WebAccess<kNumber>();
    OrThrow(SetAppAccessList(value.Texts(), kKind, kNumber, &setting.rules, nullptr, setting.defaultRules));
}

// -- The web server

namespace {

class WebServerStatusAsyncRef final : public PropAsyncRefBase {
public:
    WebServerStatusAsyncRef(ThisApp& app, JQObjParamRec* entry) : PropAsyncRefBase(&app, kClassApplication, 1, entry) {}
    const char* GetClassString() const override { return "WebServerStatusAsyncRef"; }
};

}  // namespace

MgErr SetWebServerStatus(ThisApp& app, bool on, JQObjParamRec* entry, PropAsyncRefBase** async)
{
    if (!async)
        return kArgErr;
    auto ref = std::make_unique<WebServerStatusAsyncRef>(app, entry);
    *async = ref.get();  // the answer may come at once
    if (const MgErr err = WebServer().SetStatus(on, ref.get())) {
        *async = nullptr;
        return err;
    }
    (void)ref.release();
    return kDoneLaterErr;
}

static void ReadWebLogging(ThisApp&, ValueCell value)
{
    bool on = false;
    (void)WebServer().GetLogging(nullptr, &on);
    value.PutBool(on);
}

static void ReadWebLogPath(ThisApp&, ValueCell value)
{
    PathRef path;
    OrThrow(WebServer().GetLogging(&path, nullptr));
    value.PutPath(&path);
}

static void ReadWebRoot(ThisApp&, ValueCell value)
{
    PathRef path;
    OrThrow(WebServer().GetRootPath(&path));
    value.PutPath(&path);
}

// -- Remote debugging

static JQContext* WithDebugger(const ThisApp& app)
{
    JQContext* const context = app.GetContext();
    if (!context->RemoteDebug() || !context->RemoteDebug()->IsRemoteDebugEnabled())
        throw JQExcept(kNotInThisSystemErr, nullptr, _fileName_, __LINE__);
    return context;
}

static void ReadDebuggerText(ThisApp& app, ValueCell value)
{
    const JQContext* const context = app.GetContext();
    if (!context->RemoteDebug() || !context->RemoteDebug()->GetState())
        throw JQExcept(kNotInThisSystemErr, nullptr, _fileName_, __LINE__);
    value.PutText(std::string_view(Panels().DebuggerText(context)));
}

static void ReadDebugger(ThisApp& app, ValueCell value)
{
    const JQContext* const context = WithDebugger(app);
    value.PutBool(context->RemoteDebug()->GetState() && Panels().IsDebuggerOn(context));
}

static void WriteDebugger(ThisApp& app, ValueCell value)
{
    JQContext* const context = WithDebugger(app);
    int32_t& enabled = context->Config().debugServerEnabled;
    if (context->RemoteDebug()->GetState()) {
        if (Panels().IsDebuggerOn(context) != value.IsTrue())
            OrThrow(Panels().SetDebuggerOn(context, value.IsTrue()));
        enabled = value.As<uint8_t>();
    } else if (value.IsTrue()) {
        enabled = 1;
        OrThrow(context->RemoteDebug()->StartRemoteDebugProtocol());  // which clears it after an error
    }
}

static void WriteDebugAccess(ThisApp& app, ValueCell value)
{
    ServerAccess& access = WithDebugger(app)->Config().debug;
    OrThrow(SetAppAccessList(value.Texts(), AccessListKind::kHosts, 444, &access.patterns, &access.list, gContextConfigDefaults.debug.patterns));
}

// -- Panels

template <bool kServers> static void PanelConnections(ThisApp&, ValueCell value)
{
    OrThrow(GetFPConnStatusTD().ResetToDefaultData(&value.As<UHandle>()));
    OrThrow(Panels().ConnectionStatus(kServers, &value.As<UHandle>()));
}

std::span<const AppProperty> AppNetworkProperties()
{
    using App = ThisApp&;
    using Cell = ValueCell;
    static constexpr AppProperty kTable[] = {
        {26, [](App app, Cell value) { value.PutTexts(app.GetContext()->Config().kq.patterns); }, WriteKQAccess},
        {27, [](App app, Cell value) { value.PutTexts(app.GetContext()->Config().tcp.patterns); }, WriteTcpAccess},
        {32, [](App app, Cell value) { value.PutBool(Server().ListeningPort(app.GetContext())); }, EnableServer},
        {39, [](App, Cell value) { value.PutBool(Server().IsLogging()); },
         [](App, Cell value) { OrThrow(Server().SetLogging(value.IsTrue(), kCaller)); }},
        {40, [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(Server().LogPath())); },
         [](App, Cell value) { OrThrow(value.PathValue().IsValid() ? Server().SetLogPath(value.PathValue(), kCaller) : kArgErr); }},
        {46, [](App, Cell value) { value.PutBool(WebServer().IsOn()); }},
        {47, ReadWebRoot, [](App, Cell value) { OrThrow(WebServer().SetRootPath(value.PathValue())); }},
        {48, [](App, Cell value) { value.As<uint16_t>() = WebServer().Port(); },
         [](App, Cell value) { OrThrow(WebServer().SetPort(value.As<uint16_t>())); }},
        {49, [](App, Cell value) { value.PutNumber(WebServer().Value()); }, [](App, Cell value) { OrThrow(WebServer().SetValue(value.As<uint32_t>())); }},
        {50, ReadWebLogging, [](App, Cell value) { OrThrow(WebServer().SetLogging(value.IsTrue())); }},
        {51, ReadWebLogPath, [](App, Cell value) { OrThrow(WebServer().SetLogPath(value.PathValue())); }},
        {52, ReadWebAccess<209>, WriteWebAccess<209, AccessListKind::kHosts>},
        {53, ReadWebAccess<210>, WriteWebAccess<210, AccessListKind::kUnits>},
        {65, PanelConnections<true>},
        {66, PanelConnections<false>},
        {67, [](App, Cell value) { value.PutBool(Panels().Flag()); }, [](App, Cell value) { Panels().SetFlag(value.IsTrue()); }},
        {69, [](App, Cell value) { value.PutBool(WebServer().IsOn()); }},
        {90, HasHost},
        {93, ReadPort, WritePort},
        {94, [](App, Cell value) { value.PutBool(true); }},
        {141, ReadDebuggerText},
        {148, ReadServiceName, WriteServiceName},
        {152, ReadDebugger, WriteDebugger},
        {153, [](App app, Cell value) { value.PutTexts(WithDebugger(app)->Config().debug.patterns); }, WriteDebugAccess},
        {181, [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(WebServer().ConfigFile())); }},
        {182, [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(WebServer().DefaultsFile())); }},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppProperty::id));
    return kTable;
}
