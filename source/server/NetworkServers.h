// Interfaces of the servers through which other machines reach applications. The applications'
// properties use them. The servers are installed when the engine starts. The functions here return
// what an engine without such servers answers.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "files/paths/PathRef.h"
#include "server/ServerCalls.h"
#include <vector>

class JQObjRef;
class MethAsyncRef;
class PropAsyncRefBase;

// Serves calls of units, properties and methods from other machines. Call it on the main loop.
class IRemoteCallServer {
public:
    virtual uint32_t ListeningPort(const JQContext* context) { return 0; }  // 0 if it doesn't listen
    // Starts or stops listening at the port of the context's settings. Returns kNotSupportedErr if
    // there is no server to start.
    virtual MgErr SetServerStatus(JQContext* context, bool on) { return on ? kNotSupportedErr : kNoErr; }
    virtual void ShutDown(OrNull<JQContext*> context) {}     // null: for all contexts. Notifies the clients
    virtual bool IsConnected() { return false; }     // whether any connection is open, also one as a client. Any thread may call

    // These read and change the settings of the server's log. title says who changes them.
    virtual bool IsLogging() { return false; }
    virtual PathRef LogPath() { return PathRef(); }
    virtual MgErr SetLogging(bool on, ConstPStr title) { return on ? kNotSupportedErr : kNoErr; }
    virtual MgErr SetLogPath(const PathRef& path, ConstPStr title) { return kNotSupportedErr; }
};

// The web server, a library from outside.
class IWebServerModule {
public:
    virtual bool IsOn() { return false; }
    // SetStatus and SetConfigFile return kNoErr if the answer comes later. It is then given to the
    // reference, if that isn't null.
    virtual MgErr SetStatus(bool on, OrNull<PropAsyncRefBase*> answer) { return kNotSupportedErr; }
    virtual MgErr SetConfigFile(OrNull<const PathRef*> path, OrNull<MethAsyncRef*> answer) { return kNotSupportedErr; }

    virtual MgErr GetRootPath(PathRef* path) { return kArgErr; }
    virtual MgErr SetRootPath(const PathRef& path) { return kNoErr; }
    virtual uint16_t Port() { return 0; }
    virtual MgErr SetPort(uint16_t port) { return kNoErr; }
    virtual uint32_t Value() { return 0; }
    virtual MgErr SetValue(uint32_t value) { return kNoErr; }  // any value; only the library knows its meaning
    virtual MgErr GetLogging(OrNull<PathRef*> path, OrNull<bool*> on) { return kArgErr; }
    virtual MgErr SetLogging(bool on) { return kNoErr; }
    virtual MgErr SetLogPath(const PathRef& path) { return kNoErr; }
    virtual PathRef ConfigFile() { return PathRef(); }         // the file named in the settings
    virtual PathRef DefaultConfigFile() { return PathRef(); }  // used if the settings name none
    virtual PathRef DefaultsFile() { return PathRef(); }
};

// One client that shows the panel of a unit on another machine. This engine has no panel, so it
// forwards requests for objects on the panel to that client.
class IPanelObserver {
public:
    virtual bool TakesReads() const = 0;   // whether the client controls the panel, and so answers reads
    virtual bool TakesMethod(uint32_t method) const = 0;
    // These two return kInProgressErr if the answer will come through *async.
    virtual MgErr SendAttrVector(JQObjRef& object, int32_t classId, const PropertyCall& call, PropAsyncRefBase** async) = 0;
    virtual MgErr SendMethod(JQObjRef& object, int32_t classId, const JQMethCallRec& call, MethAsyncRef** async) = 0;

protected:
    ~IPanelObserver() = default;
};

// The server for front panels that are shown on other machines, and for the remote debugger.
class IPanelServer {
public:
    // Lists the connections for panels of this engine (servers), or for panels that are shown here.
    // *records is an empty array of the type GetFPConnStatusTD.
    virtual MgErr ConnectionStatus(bool servers, UHandle* records) { return kNoErr; }
    // Lists the clients that show the unit's panel. *active is the index of the one that controls
    // it, or -1.
    virtual MgErr ConnectionsOf(const Gexon* unit, UHandle* records, int32_t* active) { return *active = -1, kNoErr; }
    // Returns how much the connections have transferred since that second. *records is of the type
    // GetFPNetLoadTD.
    virtual MgErr NetLoad(bool servers, uint32_t startSecondsSince1904, UHandle* records) { return kNoErr; }
    virtual bool CountsTraffic() { return false; }  // whether it collects the numbers for NetLoad
    virtual void CountTraffic(bool counts) {}

    // Takes the unit's panel away from the client at that address, and notifies the client. Returns
    // kArgErr if the client doesn't show the panel.
    virtual MgErr EndPanelOf(Gexon* unit, uint32_t ip, uint16_t port) { return kNotSupportedErr; }
    virtual void ClosePanelOfController(OrNull<Gexon*> unit) {}  // closes the panel of the client that controls it, if there is one
    virtual std::vector<IPanelObserver*> ObserversOf(OrNull<const Gexon*> unit) { return {}; }
    virtual void ObjectRefEnds(const JQObjRef& ref) {}

    virtual bool IsDebuggerOn(const JQContext* context) { return false; }
    virtual MgErr SetDebuggerOn(JQContext* context, bool on) { return kNotSupportedErr; }
    virtual std::string DebuggerText(const JQContext* context) { return {}; }
};
