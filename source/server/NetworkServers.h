// The servers through which other machines reach applications, as the applications' properties see them. The start hands them
// over; the answers here are those of an engine without them.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "files/paths/PathRef.h"
#include "server/ServerCalls.h"
#include <vector>

class JQObjRef;
class MethAsyncRef;
class PropAsyncRefBase;

// Calls of units, properties and methods from elsewhere. Main loop.
class IRemoteCallServer {
public:
    virtual uint32_t ListeningPort(const JQContext* context) { return 0; }  // 0: it doesn't listen
    // At the port of the context's settings. kNotSupportedErr: there is no server to start.
    virtual MgErr SetServerStatus(JQContext* context, bool on) { return on ? kNotSupportedErr : kNoErr; }
    virtual void ShutDown(OrNull<JQContext*> context) {}     // null: for all contexts. Its clients are told
    virtual bool IsConnected() { return false; }     // to anybody, also as a client. Any thread

    // Its log. The title says who changes it.
    virtual bool IsLogging() { return false; }
    virtual PathRef LogPath() { return PathRef(); }
    virtual MgErr SetLogging(bool on, ConstPStr title) { return on ? kNotSupportedErr : kNoErr; }
    virtual MgErr SetLogPath(const PathRef& path, ConstPStr title) { return kNotSupportedErr; }
};

// A library from outside.
class IWebServerModule {
public:
    virtual bool IsOn() { return false; }
    // Later, when kNoErr: then the answer goes to the reference, which may be null.
    virtual MgErr SetStatus(bool on, OrNull<PropAsyncRefBase*> answer) { return kNotSupportedErr; }
    virtual MgErr SetConfigFile(OrNull<const PathRef*> path, OrNull<MethAsyncRef*> answer) { return kNotSupportedErr; }

    virtual MgErr GetRootPath(PathRef* path) { return kArgErr; }
    virtual MgErr SetRootPath(const PathRef& path) { return kNoErr; }
    virtual uint16_t Port() { return 0; }
    virtual MgErr SetPort(uint16_t port) { return kNoErr; }
    virtual uint32_t Value() { return 0; }
    virtual MgErr SetValue(uint32_t value) { return kNoErr; }  // anything: only that library knows what it means
    virtual MgErr GetLogging(OrNull<PathRef*> path, OrNull<bool*> on) { return kArgErr; }
    virtual MgErr SetLogging(bool on) { return kNoErr; }
    virtual MgErr SetLogPath(const PathRef& path) { return kNoErr; }
    virtual PathRef ConfigFile() { return PathRef(); }         // the one that the settings name
    virtual PathRef DefaultConfigFile() { return PathRef(); }  // where they name none
    virtual PathRef DefaultsFile() { return PathRef(); }
};

// Shows the panel of one unit elsewhere. What clients ask of the objects on it, it carries out: this engine has no panel.
class IPanelObserver {
public:
    virtual bool TakesReads() const = 0;   // somebody there controls the panel, and answers what is read
    virtual bool TakesMethod(uint32_t method) const = 0;
    // kInProgressErr: the answer comes through *async.
    virtual MgErr SendAttrVector(JQObjRef& object, int32_t classId, const PropertyCall& call, PropAsyncRefBase** async) = 0;
    virtual MgErr SendMethod(JQObjRef& object, int32_t classId, const JQMethCallRec& call, MethAsyncRef** async) = 0;

protected:
    ~IPanelObserver() = default;
};

// Front panels that are shown elsewhere, and the remote debugger.
class IPanelServer {
public:
    // Of panels shown elsewhere (servers), or here. The array is of the type GetFPConnStatusTD, and empty before.
    virtual MgErr ConnectionStatus(bool servers, UHandle* records) { return kNoErr; }
    // Those who show one unit. *active: which of them controls it; -1: none.
    virtual MgErr ConnectionsOf(const Gexon* unit, UHandle* records, int32_t* active) { return *active = -1, kNoErr; }
    virtual MgErr NetLoad(bool servers, uint32_t startSecondsSince1904, UHandle* records) { return kNoErr; }  // GetFPNetLoadTD; since a second
    virtual bool CountsTraffic() { return false; }  // for NetLoad
    virtual void CountTraffic(bool counts) {}

    // Takes the unit's panel from the client at that address, who is told. kArgErr: he doesn't show it.
    virtual MgErr EndPanelOf(Gexon* unit, uint32_t ip, uint16_t port) { return kNotSupportedErr; }
    virtual void ClosePanelOfController(OrNull<Gexon*> unit) {}  // of the client who operates it, if there is one
    virtual std::vector<IPanelObserver*> ObserversOf(OrNull<const Gexon*> unit) { return {}; }
    virtual void ObjectRefEnds(const JQObjRef& ref) {}

    virtual bool IsDebuggerOn(const JQContext* context) { return false; }
    virtual MgErr SetDebuggerOn(JQContext* context, bool on) { return kNotSupportedErr; }
    virtual std::string DebuggerText(const JQContext* context) { return {}; }
};
