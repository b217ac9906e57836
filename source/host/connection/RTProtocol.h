// Connects an application context with its development host. Owns the connection, the channels and the current download.
#pragma once
#include "context/JQContext.h"
#include "core/lists/CookieJar.h"
#include "host/connection/RTConnection.h"
#include <atomic>

class DownloadSession;
class LinkIdentity;
class RTExecBehavior;
class RTRChannel;
struct ChanInfo;

class RTProtocol {
public:
    enum State : int32_t { kListenerFailed = -1, kCreated, kAccepted = 2, kEstablished };

    RTProtocol();  // throws std::bad_alloc
    virtual ~RTProtocol();
    RTProtocol(const RTProtocol&) = delete;
    RTProtocol& operator=(const RTProtocol&) = delete;

    virtual MgErr Init(RTExecBehavior* behavior, int32_t unused) = 0;
    virtual MgErr unInit() = 0;
    virtual int32_t RTProtoServer() const { return 1; }
    virtual MgErr GetJQRTHostIP(uint32_t* ip) const { return 1; }  // in network byte order
    virtual MgErr SetJQRTHostIP(uint32_t ip) { return 1; }

    JQContext* Context() const { return m_context; }
    RTConnection* ListedConnection() const { return m_connection.get(); }  // null if there is none. Main thread only
    bool HasHost() const { return state >= kEstablished && !closingCode; }

    // -- Connecting (Listener.cpp). Main thread only.
    [[nodiscard]] MgErr InitFPProtoServer();  // starts to listen for a host
    void ListenAgain();  // called by the timer until the port is free
    void CloseListener();
    uint32_t Listener() const { return m_listener; }  // 0 if there is none
    uint16_t Port() const { return m_port; }
    void FinishListen(uint32_t socket, const NCAddr& peer);
    MgErr CleanUpConnection(bool reportLost);  // call after the connection has ended, for any reason

    void SetDeploying(bool on);
    bool IsDeploying() const { return m_deploying; }

    std::atomic<int32_t> state = kCreated;
    std::atomic<MgErr> closingCode = kNoErr;  // if not 0, the host has disconnected
    bool isFirstHost = true;
    RTEstablishHeader hostHeader = {};
    uint32_t hierarchyWord = 0;
    bool isRemoteExecEngine = false;
    CookieJar<ChanInfo*> channels;
    ChanInfo* firstChannel = nullptr;  // the newest; a linked list, so that walking it needs no memory
    std::shared_ptr<DownloadSession> download;  // null if there is none
    UHandle libraryTestResult = nullptr;        // for the answer to kOpTestDLLLoadable
    fq::jq::remoteobject::RChannel* RemoteChannel() const;

protected:
    void SetContext(JQContext* context) { m_context = context; }

private:
    friend std::shared_ptr<RTConnection> HeldConnection(RTProtocol* protocol);

    [[nodiscard]] MgErr AllocateConn(const NCAddr& peer);
    void ForgetConnection();
    [[nodiscard]] MgErr OpenListener();

    JQContext* m_context = nullptr;
    uint32_t m_listener = 0;
    uint16_t m_port = 0;  // initially the port from the settings
    bool m_waitsForPort = false;
    std::shared_ptr<RTConnection> m_connection;
    bool m_deploying = false;
    bool m_cleaningUp = false;
    std::unique_ptr<RTRChannel> m_remoteChannel;
};

extern constinit std::vector<RTProtocol*> gRTProtocolList;  // changed by the main loop only
bool RTProtocolIsListed(const RTProtocol* protocol);
void CloseHostListeners();  // call when the engine ends, so that another engine can use the ports
constexpr int32_t kHostListenTimer = 21;
void ListenForHostsAgain();  // called by the timer

// Returns a reference to the connection, which keeps the object alive while the caller uses it; the connection itself may end
// meanwhile. Returns null if there is none. Any thread may call it.
std::shared_ptr<RTConnection> HeldConnection(RTProtocol* protocol);

MgErr RTProtocolDisconnect(RTProtocol* protocol, bool reportLost);  // tells the host, and waits for its reply
bool HasDownloadSession(OrNull<JQContext*> context);  // true while units from the host are being loaded

// Records that a message has just been sent or carried out.
void NoteProtocolActivity();
bool RecentProtocolActivity();  // true if there was any within the last half second
