// What contexts ask of units, servers and the application, which lie in higher folders. They are handed over as
// components (headless/interfaces/Component.h); the answers here are those of an engine without them.
#pragma once
#include "context/IKQExecutionState.h"
#include "context/ILinker.h"
#include "context/IPaths.h"
#include "headless/interfaces/IAppServerExec.h"
#include "headless/interfaces/IEditor.h"
#include "headless/interfaces/IJQMain.h"
#include "headless/interfaces/IProbeRuntime.h"
#include "headless/interfaces/IRTProtocol.h"
#include "headless/interfaces/IRemotePanel.h"

// Program units as all folders below them see them. Main thread, except for the plain queries of a unit that the
// caller keeps alive.
class IGexon {
public:
    constexpr virtual ~IGexon() = default;

    virtual JQContext* GetContext(const Gexon*) { return nullptr; }
    virtual IKQExecutionState* GetExecutionInterface(Gexon*) { return nullptr; }
    virtual uint32_t GetKQExecState(const Gexon*) { return kKQBad; }
    virtual int16_t GetReservedCount(const Gexon*) { return 0; }
    virtual int32_t CountKQRefs(const Gexon*) { return -1; }  // references of clients to the unit; -1: no list
    virtual void GetKQName(const Gexon*, PStr name) { name[0] = 0; }         // its whole delimited name
    virtual void GetKQDebugString(const Gexon*, PStr text) { text[0] = 0; }  // for messages
    virtual Gexon* GetDataSpaceKQ(DataSpace*) { return nullptr; }

    // The units of a context, chained; null at the ends.
    virtual Gexon* GetNextInstrument(const Gexon*) { return nullptr; }
    virtual Gexon* GetPreviousInstrument(const Gexon*) { return nullptr; }
    virtual bool OnTestSetCheap(const Gexon*, const Gexon* first) { return false; }

    // For the linker: whether the identity names a unit that lies inside another one; whether the candidate is the
    // unit that a reference names from that refer, though their names differ.
    virtual bool IsEmbeddedInstanceIdentity(const LinkIdentity&) { return false; }
    virtual bool InstanceMatchByName(const LinkIdentity& reference, const LinkIdentity& candidate, const LinkIdentity& refer)
    {
        return false;
    }
};

class IKQStuff {
public:
    constexpr virtual ~IKQStuff() = default;

    // Disposes of the units of a context (null: of all) that nobody needs. Not 0: some are left.
    virtual MgErr CleanUpTestSet(int32_t, int32_t, JQContext*) { return kNoErr; }
    virtual bool AvoidLaunchingStartupApp() { return false; }
};

class IServer {
public:
    constexpr virtual ~IServer() = default;

    // Announces (1) or withdraws (0) a service name at the host's service locator.
    virtual MgErr UpdatePortWithServiceLocator(int32_t announce, uint16_t port, LStrHandle name) { return kNoErr; }
};

// Lists of hosts or units that clients may use, made of texts such as "+*" or "-*.example.org".
class IKQServerSecurity {
public:
    constexpr virtual ~IKQServerSecurity() = default;

    // Replaces the list; a null text frees it.
    virtual void BuildAccessList(UHandle* list, LStrHandle text) {}    // of hosts
    virtual void BuildKQAccessList(UHandle* list, LStrHandle text) {}  // of units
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
