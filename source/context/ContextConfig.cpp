/*
 * Prepares, loads and frees the network settings of contexts. InitDefaults() fills the shared
 * defaults and has to run before a context loads its settings, because ReadAccess() starts each
 * access text as a copy of its default. LoadConfigEntries() then has the security component build
 * lists from the finished texts. The rest picks the service name, configured or default, and keeps
 * the service locator in step with it.
 */
#include "context/ContextConfig.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/ContextHelpers.h"
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "files/resources/ResourceManager.h"
#include "hyx/osdep/LocalHost.h"

ContextConfig& gContextConfigDefaults = *new ContextConfig;

ContextConfig::~ContextConfig()
{
    // FreeAll() leaves the ACL and its flag alone, so the ACL lives until the destructor.
    if (m_acl)
        Component<IEditor>::Get().DisposeACL(m_acl);
    FreeAll();
}

void ContextConfig::FreeAll()
{
    // Handles are cleared as they are freed, so the destructor can run this again after an
    // explicit call.
    DSDisposeHandleAndClear(&tcpServiceName);
    DSDisposeHandleAndClear(&defaultServiceName);
    for (ServerAccess* access : {&tcp, &kq, &debug})
        DSDisposeHandleAndClear(&access->patterns);
    IKQServerSecurity& security = Component<IKQServerSecurity>::Get();
    security.BuildAccessList(&tcp.list, nullptr);
    security.BuildKQAccessList(&kq.list, nullptr);
    security.BuildAccessList(&debug.list, nullptr);
}

ContextACL* ContextConfig::GetACL()
{
    // The flag, not the pointer, tells whether the editor was asked, so a null answer is kept too.
    if (m_aclMade)
        return m_acl;
    if (!Component<IEditor>::IsProvided())
        DBG_REPORT(kDWarn, "Trying to get ACL before editor interface is setup!");
    m_aclMade = true;
    return m_acl = Component<IEditor>::Get().CreateContextConfigDefaultACL();
}

MgErr CopyAccessPatterns(CPStrHandle* to, OrNull<CPStrHandle> from)
{
    if (from)
        return DSCopyHandle(to, from);
    // An empty text is just the 4-byte count, set to 0; a handle already in *to is resized rather
    // than replaced.
    if (MgErr err = DSSetHandleSizeOrNewHandle(to, sizeof(int32_t)))
        return err;
    (**to)->count = 0;
    return kNoErr;
}

static MgErr Append(CPStrHandle patterns, ConstPStr pattern) { return CPStrInsert(patterns, pattern, INT32_MAX); }

void ContextConfig::InitDefaults()
{
    // The first error skips the remaining tcp and kq patterns, but the debug text below is tried
    // regardless.
    MgErr err = CopyAccessPatterns(&tcp.patterns, nullptr);
    if (!err)
        err = Append(tcp.patterns, kOnlyThisMachine);  // added in any case: the machine may have no network yet, or get another address
    fq::hyx::WString address;
    fq::hyx::osdep::GetLocalIPAddress(address);
    if (!err && !address.empty()) {
        uint8_t host[256], pattern[256];
        CToPStr(fq::hyx::String(address).c_str(), host);
        // Both buffers are Pascal strings with the length in byte 0: a host of 9 characters gives
        // a pattern of length 10.
        PPrintf(pattern, "+%p", host);
        err = Append(tcp.patterns, pattern);
        // GetACL() keeps its first answer for good, so it must not be called here before the
        // editor is provided.
        if (Component<IEditor>::IsProvided())
            Component<IEditor>::Get().AddACLHostForContextConfig(host, GetACL());
    }
    if (!err)
        err = CopyAccessPatterns(&kq.patterns, nullptr);
    // The \2 is the length byte, counting the two characters of "+*".
    if (!err)
        err = Append(kq.patterns, reinterpret_cast<ConstPStr>("\2+*"));
    if (err)
        DBG_REPORT(kDWarn, "Could not initialize default config token.");
    debugServerEnabled = 0;
    if (CopyAccessPatterns(&debug.patterns, nullptr) || Append(debug.patterns, reinterpret_cast<ConstPStr>("\2+*")))
        DBG_REPORT(kDWarn, "Could not initialize default config token.");
}

// -- The settings of one context

void JQContext::ReadAccess(SettingNumber settingNumber, CPStrHandle* patterns, OrNull<CPStrHandle> defaults, ConstPStr closedRule) const
{
    // The default goes in first and the saved setting is applied to that copy. If copying fails,
    // the setting is not read at all.
    if (CopyAccessPatterns(patterns, defaults))
        DBG_REPORT(kDWarn, "JQContext::LoadConfigEntries : Could not assign default config token.");
    else
        CfgGetAccessRules(m_cfgManager, CfgToken(settingNumber), *patterns, closedRule);
    if (!(m_flags & kPrivateContext))  // private contexts have the access rules of the main application
        Component<IKQServerSecurity>::Get().TellOfUnusable(settingNumber, *patterns);
}

// Reads the settings by the numbers under which clients and hosts save them.
void JQContext::LoadConfigEntries()
{
    ContextConfig& config = *m_config;
    IKQServerSecurity& security = Component<IKQServerSecurity>::Get();
    const auto read = [this](QuadChar type, int32_t token, void* value) { (void)CfgGetDefault(type, CfgToken(token).c_str(), value); };

    read(kCfgBool, 178, &config.tcpEnabled);
    read(kCfgI32, 179, &config.tcpPort);
    read(kCfgBool, 180, &config.tcpParanoid);
    read(kCfgLStr, 474, &config.tcpServiceName);
    ReadAccess(182, &config.kq.patterns, gContextConfigDefaults.kq.patterns, kNoUnits);
    security.BuildKQAccessList(&config.kq.list, config.kq.patterns);
    read(kCfgBool, 183, &config.kqCallsEnabled);
    read(kCfgBool, 184, &config.kqPropertiesEnabled);
    read(kCfgBool, 185, &config.appPropertiesEnabled);
    ReadAccess(181, &config.tcp.patterns, gContextConfigDefaults.tcp.patterns, kOnlyThisMachine);
    // Needs tcpEnabled and the patterns from above. With TCP off the null text frees the list,
    // while the patterns stay loaded.
    security.BuildAccessList(&config.tcp.list, config.tcpEnabled ? config.tcp.patterns : nullptr);
    read(kCfgBool, 186, &config.controlPropertiesEnabled);
    // The constructor reads the debug settings into the same config, and finishes before a former
    // helper is destroyed.
    m_remoteDebug = std::make_unique<JQContextRemoteDebugAppHelper>(this);
}

MgErr JQContext::SetDefaultServiceName(ConstPStr contextName)
{
    if (!contextName || !contextName[0])
        return kArgErr;
    constexpr int32_t kServerNames = 33454;
    uint8_t server[256];
    // The fixed name serves when there is no application, the resource string can't be read, or it
    // is empty.
    if (!gMGApp || RGetIndString(gMGApp->GetJQRsrcFileRefNum(), server, kServerNames, 1) || !server[0])
        CToPStr("KQ Server", server);
    AutoDSHandle<LStrHandle> name(NewHandleOf<LStr>());
    if (!name)
        return kMemErr;
    // "Main" and "KQ Server" give "Main/KQ Server". On an error the previous default name stays in
    // place.
    if (MgErr err = LStrPrintf(name, "%p/%p", contextName, server))
        return err;
    // After the swap the previous name belongs to the local handle, which disposes of it on
    // return.
    std::swap(*name.Slot(), m_config->defaultServiceName);
    return kNoErr;
}

LStrHandle JQContext::GetConfigLStrOrDefault() const
{
    // Returns the config's own handle and no copy, so callers must not dispose of it or keep it
    // past a change of name.
    return LHStrLen(m_config->tcpServiceName) > 0 ? m_config->tcpServiceName : m_config->defaultServiceName;
}

void JQContext::SetServiceName(OrNull<LStrHandle> nameGivenAway)
{
    const LStrHandle effective = GetConfigLStrOrDefault();
    // The name in force already belongs to the config. Taking ownership of it below would dispose
    // of it on return.
    if (nameGivenAway && nameGivenAway == effective)
        return;
    AutoDSHandle<LStrHandle> given(nameGivenAway);
    // An empty name means the default, so nothing changes if the default is already in force.
    const bool backToDefault = effective == m_config->defaultServiceName && LHStrLen(nameGivenAway) == 0;
    if (backToDefault || LHStrEqual(effective, nameGivenAway))
        return;
    IServer& server = Component<IServer>::Get();
    // The old name is withdrawn before the swap, while the config still holds it.
    if (m_registration.registered)
        server.UpdatePortWithServiceLocator(0, 0, effective);
    std::swap(*given.Slot(), m_config->tcpServiceName);
    // Asks again after the swap: replacing "Lab" by an empty name announces the default name.
    if (m_registration.registered)
        server.UpdatePortWithServiceLocator(1, m_registration.port, GetConfigLStrOrDefault());
}
