// The servers that make an application available on the network, and who may use them.
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/ContextHelpers.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "host/connection/RTProtocol.h"
#include "panels/connection/AdoptedSocket.h"
#include "remotecall/ServerConnection.h"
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

// -- The server for remote calls. A port that a client sets applies until the engine stops; the saved setting doesn't change.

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
    const auto port = value.As<uint32_t>();
    if (port > UINT16_MAX)
        throw JQExcept(kPermissionErr, nullptr, _fileName_, __LINE__);
    JQContext* const context = app.GetContext();
    ContextConfig& config = context->Config();
    const int32_t before = std::exchange(config.tcpPortOverride, int32_t(port));
    if (!Server().ListeningPort(context))
        return;
    const PortForNow now(config);
    const MgErr err = Server().SetServerStatus(context, true);  // moves the server to the new port
    if (err)
        config.tcpPortOverride = before;
    OrThrow(err);
}

static void ReadServiceName(ThisApp& app, ValueCell value)
{
    value.PutText(TextOf(app.GetContext()->GetConfigLStrOrDefault()));
}

// SetServiceName takes ownership of the handle.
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

static void WriteAccess(const JQContext* context, ValueCell value, AccessListKind kind, int32_t token, ServerAccess ContextConfig::* which)
{
    ServerAccess& access = context->Config().*which;
    OrThrow(SetAppAccessList(value.Texts(), kind, {token, context->Settings()}, &access.patterns, &access.list,
                             (gContextConfigDefaults.*which).patterns));
}

static void WriteKQAccess(ThisApp& app, ValueCell value)
{
    WriteAccess(app.GetContext(), value, AccessListKind::kUnits, kClientUnitsSetting, &ContextConfig::kq);
}

static void WriteTcpAccess(ThisApp& app, ValueCell value)
{
    WriteAccess(app.GetContext(), value, AccessListKind::kHosts, kClientAccessSetting, &ContextConfig::tcp);
    TSPostACLChange(app.GetContext());
}

template <int32_t kNumber> static AccessSetting& WebAccess() { return *OrThrow(GetAccessSetting(kNumber)); }
template <int32_t kNumber> static void ReadWebAccess(ThisApp&, ValueCell value) { value.PutTexts(WebAccess<kNumber>().rules); }
template <int32_t kNumber, AccessListKind kKind> static void WriteWebAccess(ThisApp&, ValueCell value)
{
    AccessSetting& setting = WebAccess<kNumber>();
    OrThrow(SetAppAccessList(value.Texts(), kKind, kNumber, &setting.rules, nullptr, setting.defaultRules));
    if (kKind == AccessListKind::kHosts)
        FindRightsOfPanelClients();
}

// -- The web server

namespace {

class WebServerStatusAsyncRef final : public PropAsyncRefBase {
public:
    WebServerStatusAsyncRef(ThisApp& app, JQObjParamRec* entry) : PropAsyncRefBase(&app, kClassApplication, 1, entry) {}
    const char* GetClassString() const override { return "WebServerStatusAsyncRef"; }
    // The error's entry number is set already: the property vector has stored the number of this entry, or of one that failed before.
    void Finish(MgErr result, const std::string& errorText, ConnInfo* reply) override
    {
        ierr = ierr ? ierr : result;
        erri = ierr ? erri : 0;
        PropAsyncRefBase::Finish(kNoErr, errorText, reply);
    }
};

}  // namespace

static void SetWebServerStatus(ThisApp& app, ValueCell value)
{
    if (!value.later)
        OrThrow(kArgErr);
    auto ref = std::make_unique<WebServerStatusAsyncRef>(app, value.entry);
    *value.later = ref.get();  // set before the request, since the answer may come at once
    OrThrow(WebServer().SetStatus(value.IsTrue(), ref.get()));
    (void)ref.release();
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
        OrThrow(context->RemoteDebug()->StartRemoteDebugProtocol());  // resets debugServerEnabled after an error
    }
}

static void WriteDebugAccess(ThisApp& app, ValueCell value)
{
    WriteAccess(WithDebugger(app), value, AccessListKind::kHosts, kDebuggerAccessSetting, &ContextConfig::debug);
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
    constexpr MemberFlags kForHosts = kUsual | kOnlyFromHosts;  // a remote client needs host rights, since it can let others in
    static constexpr AppProperty kTable[] = {
        {26, "Units that clients may use", GetStr1DTD,
         [](App app, Cell value) { value.PutTexts(app.GetContext()->Config().kq.patterns); }, WriteKQAccess, kForHosts},
        {27, "Hosts that may connect", GetStr1DTD,
         [](App app, Cell value) { value.PutTexts(app.GetContext()->Config().tcp.patterns); }, WriteTcpAccess, kForHosts},
        {32, "Server runs", GetBoolTD, [](App app, Cell value) { value.PutBool(Server().ListeningPort(app.GetContext())); }, EnableServer, kForHosts},
        {39, "Server logs", GetBoolTD,
         [](App, Cell value) { value.PutBool(Server().IsLogging()); },
         [](App, Cell value) { OrThrow(Server().SetLogging(value.IsTrue(), kCaller)); }, kForHosts},
        {40, "Server's log", GetPathTD,
         [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(Server().LogPath())); },
         [](App, Cell value) { OrThrow(value.PathValue().IsValid() ? Server().SetLogPath(value.PathValue(), kCaller) : kArgErr); }, kForHosts},
        {46, "Web server runs", GetBoolTD, [](App, Cell value) { value.PutBool(WebServer().IsOn()); }, SetWebServerStatus, kForHosts},
        {47, "Root of the web server", GetPathTD, ReadWebRoot, [](App, Cell value) { OrThrow(WebServer().SetRootPath(value.PathValue())); },
         kForHosts},
        {48, "Port of the web server", GetuW,
         [](App, Cell value) { value.As<uint16_t>() = WebServer().Port(); },
         [](App, Cell value) { OrThrow(WebServer().SetPort(value.As<uint16_t>())); }, kForHosts},
        {49, "Value of the web server", GetuL,
         [](App, Cell value) { value.PutNumber(WebServer().Value()); }, [](App, Cell value) { OrThrow(WebServer().SetValue(value.As<uint32_t>())); },
         kForHosts},
        {50, "Web server logs", GetBoolTD, ReadWebLogging, [](App, Cell value) { OrThrow(WebServer().SetLogging(value.IsTrue())); }, kForHosts},
        {51, "Web server's log", GetPathTD, ReadWebLogPath, [](App, Cell value) { OrThrow(WebServer().SetLogPath(value.PathValue())); }, kForHosts},
        {52, "Hosts that may use the web server", GetStr1DTD, ReadWebAccess<kPanelAccessSetting>,
         WriteWebAccess<kPanelAccessSetting, AccessListKind::kHosts>, kForHosts},
        {53, "Units that the web server shows", GetStr1DTD, ReadWebAccess<kPanelUnitsSetting>,
         WriteWebAccess<kPanelUnitsSetting, AccessListKind::kUnits>, kForHosts},
        {65, "Connections of panels served", GetFPConnStatusTD, PanelConnections<true>, kNowhere},
        {66, "Connections of panels shown", GetFPConnStatusTD, PanelConnections<false>, kNowhere},
        {67, "Traffic of panels is counted", GetBoolTD,
         [](App, Cell value) { value.PutBool(Panels().CountsTraffic()); }, [](App, Cell value) { Panels().CountTraffic(value.IsTrue()); }},
        {69, "Web server is on", GetBoolTD, [](App, Cell value) { value.PutBool(WebServer().IsOn()); }, kNowhere},
        {90, "Has a host", GetBoolTD, HasHost, kNowhere},
        {93, "Server's port", GetuL, ReadPort, WritePort, kForHosts},
        {94, "Web server exists", GetBoolTD, [](App, Cell value) { value.PutBool(true); }, kNowhere},
        {141, "Text of the debugger", GetStringTD, ReadDebuggerText, kNowhere},
        {148, "Service name", GetStringTD, ReadServiceName, WriteServiceName, kForHosts},
        {152, "Remote debugging", GetBoolTD, ReadDebugger, WriteDebugger, kForHosts},
        {153, "Hosts that may debug", GetStr1DTD,
         [](App app, Cell value) { value.PutTexts(WithDebugger(app)->Config().debug.patterns); }, WriteDebugAccess, kForHosts},
        {181, "Settings file of the web server", GetPathTD,
         [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(WebServer().ConfigFile())); }, kNowhere},
        {182, "Defaults of the web server", GetPathTD,
         [](App, Cell value) { value.PutPath(&static_cast<const PathRef&>(WebServer().DefaultsFile())); }, kNowhere},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppProperty::number));
    return kTable;
}
