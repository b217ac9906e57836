// What contexts ask of units, servers and the application, which lie in higher folders. They are handed over as
// components (components/Component.h); the answers here are those of an engine without them.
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
    // Disposes of the units of a context (null: of all) that nobody needs. Not 0: some are left.
    virtual MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context) { return kNoErr; }
    virtual void PurgeTestSet(OrNull<JQContext*> context) {}  // disposes only of those that say they may go
    virtual bool AvoidLaunchingStartupApp() { return false; }
};

class IVarStorage {
public:
    virtual void UninitVarStorage(JQContext* context) {}
};

class IServer {
public:
    // Announces (1) or withdraws (0) a service name at the host's service locator.
    virtual MgErr UpdatePortWithServiceLocator(Bool32 announce, uint16_t portOrNone, OrNull<LStrHandle> name) { return kNoErr; }
};

// Lists of hosts or units that clients may use, made of texts such as "+*" or "-*.example.org".
class IKQServerSecurity {
public:
    // Replaces the list; a null text frees it.
    virtual void BuildAccessList(UHandle* list, OrNull<CPStrHandle> text) {}  // of hosts
    virtual void BuildKQAccessList(UHandle* list, OrNull<CPStrHandle> text) {}  // of units
    virtual void TellOfUnusable(SettingNumber settingNumber, OrNull<CPStrHandle> text) {}  // what is no pattern, in the setting of that number
    // Whether clients may open the unit. A list that is null lets nobody.
    virtual bool ExportListAllows(OrNull<UHandle> kqAccessList, const std::string& name, OrNull<ConstPath> path) { return false; }
};

// What the start found out about the application; filled before the first context opens.
struct AppFacts {
    bool isBoundApp = false;                // the program lies in its own file, with the engine
    ConstPath boundAppPath = nullptr;
    int32_t boundAppResourceFile = 0;
    uint32_t boundAppMagicFlags = 0;
    bool boundAppWantsRemoteDebug = false;
};
inline constinit AppFacts gAppFacts;
