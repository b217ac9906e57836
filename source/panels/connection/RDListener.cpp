#include "panels/connection/RDListener.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/VersionText.h"
#include "diagnostics/DebugTools.h"
#include "files/manager/SystemDirs.h"
#include "net/AccessQuestions.h"
#include "net/Listening.h"
#include "net/ServiceLocator.h"
#include "panels/serving/FPServerConnection.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/DataVersion.h"
#include <algorithm>
#include <list>

static std::list<RDProtocolGlobals>& All()
{
    static std::list<RDProtocolGlobals>& all = *new std::list<RDProtocolGlobals>;
    return all;
}

RDProtocolGlobals* RDProtocolGlobals::New()
{
    RDProtocolGlobals* made = nullptr;
    (void)CodeOf([&] {
        const auto free = std::ranges::find(All(), nullptr, &RDProtocolGlobals::m_context);
        made = free == All().end() ? &All().emplace_back() : &*free;
    });
    return made;
}

// -- The name

static std::string ApplicationName()
{
    char path[1024];
    OrThrow(FAppCStr(path, sizeof path));
    const std::string name = path;
    return name.substr(name.find_last_of('/') + 1);
}

static std::string ServiceNameFor(const JQContext& context)
{
    const std::string name = "Tarsenic/Quormex/Built Application/" + VersionToString(gJQAPIVersion, kVersionText) + "/RemoteDebug/" + ApplicationName();
    const std::string own = StdStringFromPStr(context.Name());
    const bool isNamed = !own.empty() && !PStrEqual(context.Name(), GetDefaultJQContextName());
    return isNamed ? name + " - " + own.substr(own.find_last_of("/\\") + 1) : name;
}

// -- The listener

MgErr RDProtocolGlobals::Init(JQContext* context, bool listens)
{
    m_context = context;
    connections = 0;
    if (const MgErr err = CodeOf([&] { m_serviceName = ServiceNameFor(*context); }))
        return err;
    ProtocolGlobals::Init();
    return listens ? TurnOn() : kNoErr;
}

// Debuggers find the port only by its name, and the locator may be busy when the engine starts.
constexpr uint32_t kLocatorTimeout = 10000;

static void Ignore(MgErr, void*) {}  // the listener is closed in any case

void RDProtocolGlobals::HasPublished(MgErr err, void* listenerNumber)
{
    const auto found = std::ranges::find(All(), uint32_t(reinterpret_cast<uintptr_t>(listenerNumber)), &RDProtocolGlobals::m_listener);
    if (!err || found == All().end())
        return;
    found->TurnOff();
    found->m_context->Config().debugServerEnabled = 0;
    TellUser("Remote debugging is off, because the service locator refuses the name \"" + found->m_serviceName + "\", error " + std::to_string(err) +
                 ". With the setting serviceLocatorEnabled=False it works without the locator, and the engine prints the port for debuggers", kDWarn);
}

MgErr RDProtocolGlobals::TurnOn()
{
    if (m_listener)
        return kNoErr;
    NCAddr any{};
    NCInitIPAddr(&any, 0);
    MgErr err = NCCreateListenerLow(&any, &m_listener, false, &m_port);
    if (!err)
        err = KeepListening(m_listener, NewRDServerConnection);
    if (err) {
        TurnOff();
        return err;
    }
    constexpr int32_t kOnMainThread = 1;
    const std::string line = "Remote debugging: \"" + m_serviceName + "\" listens on port " + std::to_string(m_port);
    if (GetSetting("serviceLocatorEnabled")) {
        SvcLocUtil_RegisterService(m_serviceName, m_port, kLocatorTimeout, {HasPublished, reinterpret_cast<void*>(m_listener), kOnMainThread});
        DBG_REPORT(kDPrintf, line.c_str());
    } else {
        TellUser(line, kDPrintf);  // users need the port to connect a debugger
    }
    return kNoErr;
}

void RDProtocolGlobals::TurnOff()
{
    const uint32_t listener = std::exchange(m_listener, 0);
    m_port = 0;
    if (!listener)
        return;
    SvcLocUtil_RemoveService(m_serviceName, kLocatorTimeout, true, {Ignore, nullptr});
    NCClose(listener);
}

void RDProtocolGlobals::UnInit()
{
    TurnOff();
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        if (&connection->GetProtocolGlobals() == this)
            connection->Close(kFailureErr);
    m_context = nullptr;
}

// Checks the peer's access before anything that it sends is read: a debugger can load and run code.
void RDProtocolGlobals::NewRDServerConnection(uint32_t listener, uint32_t socket, const NCAddr& peer)
{
    const auto asked = std::ranges::find(All(), listener, &RDProtocolGlobals::m_listener);
    if (asked == All().end())
        return void(NCClose(socket));
    AskForNewcomer(socket, RulesOf(asked->m_context, &ContextConfig::debug), "DebugServerAccess", peer, [=](bool isAllowed) {
        const auto found = std::ranges::find(All(), listener, &RDProtocolGlobals::m_listener);
        if (isAllowed && found != All().end())
            return found->LetIn(socket, peer);
        NCClose(socket);
    });
}

void RDProtocolGlobals::LetIn(uint32_t socket, const NCAddr& peer)
{
    const FPServerConnectionPtr connection = NewFPServerConnection(*this, peer, socket, true);
    if (!connection) {
        DBG_REPORT(kDPrintf, "NewRDServerConnection: Out of memory");
        return;
    }
    constexpr int32_t kOn = 1;
    (void)NCSetOption(socket, kNCNoDelay, &kOn);
    DBG_REPORT(kDPrintf, "Remote Debug Server New connection: nc = " << DbgFmtHex(socket));
    connection->Listen();
}

FPServerConnectionPtr FindDebugServerConnectionByContext(const JQContext* context)
{
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        if (connection->Debugs() && connection->IsEstablished() && connection->GetJQContext() == context)
            return connection;
    return nullptr;
}

bool IsDebuggedRemotely(const JQContext* context)
{
    const FPServerConnectionPtr debugger = FindDebugServerConnectionByContext(context);
    if (debugger)
        debugger->AcknowledgeAgain();
    return debugger != nullptr;
}
