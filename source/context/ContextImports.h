// What contexts need from units, servers and the application, which lie in higher folders. The start provides
// these components (see components/Component.h); the bodies here serve an engine without them.
#pragma once
#include "config/CfgTokens.h"
#include "context/IKQExecutionState.h"
#include "components/IAppServerExec.h"
#include "components/IEditor.h"
#include "components/IGexon.h"
#include "components/IJQMain.h"
#include "components/IProbeRuntime.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "context/ILinker.h"
#include "context/IPaths.h"
#include "text/strings/CPStr.h"

class IKQStuff {
public:
    // Disposes of all units of a context that nothing uses; of all contexts if context is null. Returns something
    // other than 0 if units remain.
    virtual MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context) { return kNoErr; }
    virtual void PurgeTestSet(OrNull<JQContext*> context) {}  // disposes only of units that allow it
    virtual bool AvoidLaunchingStartupApp() { return false; }
};

class IVarStorage {
public:
    virtual void UninitVarStorage(JQContext* context) {}
};

class IServer {
public:
    // Announces (1) a service name at the host's service locator, or withdraws it (0).
    virtual MgErr UpdatePortWithServiceLocator(Bool32 announce, uint16_t portOrNone, OrNull<LStrHandle> name) { return kNoErr; }
};

// Lists of hosts or units that clients may use, built from texts such as "+*" or "-*.example.org".
class IKQServerSecurity {
public:
    // Replace the list by a new one. A null text frees the list.
    virtual void BuildAccessList(UHandle* list, OrNull<CPStrHandle> text) {}  // builds a list of hosts
    virtual void BuildKQAccessList(UHandle* list, OrNull<CPStrHandle> text) {}  // builds a list of units
    // Reports the parts of a setting that are no valid patterns.
    virtual void TellOfUnusable(SettingNumber settingNumber, OrNull<CPStrHandle> text) {}
    // Whether clients may open the unit. A null list allows no client.
    virtual bool ExportListAllows(OrNull<UHandle> kqAccessList, const std::string& name, OrNull<ConstPath> path) { return false; }
};

// Facts about the application, found out by the start before the first context is opened.
struct AppFacts {
    bool isBoundApp = false;                // the program lies in one file with the engine
    ConstPath boundAppPath = nullptr;
    int32_t boundAppResourceFile = 0;
    uint32_t boundAppMagicFlags = 0;
    bool boundAppWantsRemoteDebug = false;
};
inline constinit AppFacts gAppFacts;
