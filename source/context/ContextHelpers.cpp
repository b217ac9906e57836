/*
 * Runs the remote debugging side of a context and keeps the set of a built application's units.
 * The debug helper loads its settings when constructed, Init() then decides whether debugging is
 * on, and StartRemoteDebugProtocol() creates the protocol state, which the destructor disposes of.
 * The outcome is shared through debugServerEnabled in the context's config.
 */
#include "context/ContextHelpers.h"
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/ContextImports.h"
#include "context/ContextLists.h"
#include "context/JQContext.h"
#include "config/ConfigManager.h"

JQContextRemoteDebugAppHelper::JQContextRemoteDebugAppHelper(JQContext* context) : m_context(context)
{
    ContextConfig& config = context->Config();
    ConfigManager* const settings = context->Settings();
    // Without a settings source both switches keep the values they have in the config.
    if (settings) {
        config.debugServerEnabled = ReadSetting("DebugServerEnabled", settings);
        config.debugServerWaitOnLaunch = ReadSetting("DebugServerWaitOnLaunch", settings);
    }
    context->ReadAccess(444, &config.debug.patterns, gContextConfigDefaults.debug.patterns, kOnlyThisMachine);
    Component<IKQServerSecurity>::Get().BuildAccessList(&config.debug.list, config.debug.patterns);
}

JQContextRemoteDebugAppHelper::~JQContextRemoteDebugAppHelper()
{
    if (m_protocol)
        Component<IRemotePanel>::Get().DisposeRDProtocolGlobals(m_protocol);
}

void JQContextRemoteDebugAppHelper::Init()
{
    m_enabledByApp = !(m_context->Flags() & kRemoteDebugContext) && gAppFacts.boundAppWantsRemoteDebug &&
                     !Component<IKQStuff>::Get().AvoidLaunchingStartupApp();
    // Replaces the value that the constructor read from the settings.
    m_context->Config().debugServerEnabled = IsRemoteDebugEnabled();
}

bool JQContextRemoteDebugAppHelper::IsRemoteDebugEnabled() const
{
    // Until Init() has run, only the context's flags can turn debugging on.
    return m_enabledByApp || (m_context->Flags() & (kRemoteDebugContext | kRemoteDebugContextToo));
}

MgErr JQContextRemoteDebugAppHelper::StartRemoteDebugProtocol()
{
    if (!IsRemoteDebugEnabled())
        return kProtocolErr;
    // A second call finds the protocol running and changes nothing.
    if (m_protocol)
        return kNoErr;
    IRemotePanel& panels = Component<IRemotePanel>::Get();
    m_protocol = panels.CreateRDProtocolGlobals();
    int32_t& enabled = m_context->Config().debugServerEnabled;
    const MgErr err = m_protocol ? panels.InitRDProtocolGlobals(m_protocol, m_context, enabled) : kNotSupportedErr;
    if (!err)
        return kNoErr;
    if (m_protocol)
        panels.DisposeRDProtocolGlobals(m_protocol);
    // Must be null again, or the next call would report success and the destructor would dispose
    // of it twice.
    m_protocol = nullptr;
    enabled = 0;
    return err;
}

void InitRemoteDebugProtocolProc(JQContext* context)
{
    // The context may be gone by the time this runs, so the pointer is checked before its first
    // use.
    if (JQContext::IsValidContext(context) && context->RemoteDebug())
        context->RemoteDebug()->StartRemoteDebugProtocol();
}

bool JQContextInDarkHelper::Contains(const Gexon* unit) const { return m_units.contains(unit); }
// Adding a unit twice keeps one entry, so a single Remove() takes it out.
void JQContextInDarkHelper::Add(const Gexon* unit) { m_units.insert(unit); }
bool JQContextInDarkHelper::Remove(const Gexon* unit) { return m_units.erase(unit); }
