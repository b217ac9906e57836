// The settings of the servers that show a context to the network, and the access lists made of them. Main thread.
#pragma once
#include "components/Forward.h"
#include "text/strings/CPStr.h"

class ContextACL;

// Access texts are lists of patterns, each after "+" (allow) or "-" (refuse); "+*" admits everybody.
struct ServerAccess {
    CPStrHandle patterns = nullptr;
    UHandle list = nullptr;  // the security component's form of them
};

class ContextConfig {
public:
    ContextConfig() = default;
    ~ContextConfig();
    ContextConfig(const ContextConfig&) = delete;
    ContextConfig& operator=(const ContextConfig&) = delete;

    void InitDefaults();  // of an engine without settings; for gContextConfigDefaults
    void FreeAll();
    ContextACL* GetACL();  // made on the first call; null without an editor

    // Bool settings are 0 or not.
    int32_t tcpEnabled = 0;
    int32_t tcpPort = 0;
    int32_t tcpPortOverride = -1;  // not negative: in place of tcpPort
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

// Where contexts begin. Lives until the end of the process, which may come before the context service has stopped.
extern ContextConfig& gContextConfigDefaults;

// Makes *to a copy of the pattern texts, never null; kMemErr.
[[nodiscard]] MgErr CopyAccessPatterns(CPStrHandle* to, OrNull<CPStrHandle> from);
