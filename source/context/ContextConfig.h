// Settings of the servers that make a context available to the network, and the access lists built from them. Main
// thread only.
#pragma once
#include "components/Forward.h"
#include "text/strings/CPStr.h"

class ContextACL;

// An access text is a list of patterns, each with "+" (allow) or "-" (refuse) before it; "+*" allows everyone.
struct ServerAccess {
    CPStrHandle patterns = nullptr;
    UHandle list = nullptr;  // the patterns in the security component's format
};

class ContextConfig {
public:
    ContextConfig() = default;
    ~ContextConfig();
    ContextConfig(const ContextConfig&) = delete;
    ContextConfig& operator=(const ContextConfig&) = delete;

    void InitDefaults();  // sets the values for an engine without settings; for gContextConfigDefaults
    void FreeAll();
    ContextACL* GetACL();  // made by the first call; null without an editor

    // Settings that are switches are 0 for off, and anything else for on.
    int32_t tcpEnabled = 0;
    int32_t tcpPort = 0;
    int32_t tcpPortOverride = -1;  // replaces tcpPort unless negative
    LStrHandle tcpServiceName = nullptr;
    LStrHandle defaultServiceName = nullptr;
    int32_t tcpParanoid = 1;
    ServerAccess tcp;
    ServerAccess kq;
    int32_t kqCallsEnabled = 1;
    int32_t kqPropertiesEnabled = 1;
    int32_t appPropertiesEnabled = 1;
    int32_t controlPropertiesEnabled = 1;
    int32_t debugServerEnabled = 0;
    ServerAccess debug;
    int32_t debugServerWaitOnLaunch = 0;

private:
    ContextACL* m_acl = nullptr;
    bool m_aclMade = false;
};

// Initial settings of each context. Never deleted, because the process may end before the context service has
// stopped.
extern ContextConfig& gContextConfigDefaults;

// Replaces *to by a copy of the patterns. *to is never null afterwards. Returns kMemErr if memory runs out.
[[nodiscard]] MgErr CopyAccessPatterns(CPStrHandle* to, OrNull<CPStrHandle> from);
