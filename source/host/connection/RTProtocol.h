// What one application context does with its development host: the connection, the channels, a download.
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

    RTProtocol();  // std::bad_alloc
    virtual ~RTProtocol();
    RTProtocol(const RTProtocol&) = delete;
    RTProtocol& operator=(const RTProtocol&) = delete;

    virtual MgErr Init(RTExecBehavior* behavior, int32_t unused) = 0;
    virtual MgErr unInit() = 0;
    virtual int32_t RTProtoServer() const { return 1; }
    virtual MgErr GetJQRTHostIP(OrNull<uint32_t*> ip) const { return 1; }  // in network byte order
    virtual MgErr SetJQRTHostIP(uint32_t ip) { return 1; }

    JQContext* Context() const { return m_context; }
    RTConnection* ListedConnection() const { return m_connection.get(); }  // null: none. Main thread
    bool HasHost() const { return state >= kEstablished && !closingCode; }

    // -- Connecting (Listener.cpp). Main thread.
    [[nodiscard]] MgErr InitFPProtoServer();  // begins to wait for a host
    void ListenAgain();  // for the timer: once the port is free
    void CloseListener();
    uint32_t Listener() const { return m_listener; }  // 0: none
    uint16_t Port() const { return m_port; }
    void FinishListen(uint32_t socket, const NCAddr& peer);
    MgErr CleanUpConnection(bool reportLost);  // after the connection has ended, for whatever reason

    void SetDeploying(bool on);
    bool IsDeploying() const { return m_deploying; }

    std::atomic<int32_t> state = kCreated;
    std::atomic<MgErr> closingCode = kNoErr;  // not 0: the host is gone
    bool isFirstHost = true;
    RTEstablishHeader hostHeader = {};
    uint32_t hierarchyWord = 0;
    bool isRemoteExecEngine = false;
    CookieJar<ChanInfo*> channels;
    ChanInfo* firstChannel = nullptr;  // the newest: all are found without memory for a list
    std::shared_ptr<DownloadSession> download;  // null: none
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
    uint16_t m_port = 0;  // at first that of the settings
    bool m_waitsForPort = false;
    std::shared_ptr<RTConnection> m_connection;
    bool m_deploying = false;
    bool m_cleaningUp = false;
    std::unique_ptr<RTRChannel> m_remoteChannel;
};

extern constinit std::vector<RTProtocol*> gRTProtocolList;  // changed by the main loop only
bool RTProtocolIsListed(const RTProtocol* protocol);
void CloseHostListeners();  // the engine ends, and another one may want the ports
constexpr int32_t kHostListenTimer = 21;
void ListenForHostsAgain();  // when the timer says so

// Holds the connection for as long as the caller works with it, on any thread. It may end meanwhile. Null: none.
std::shared_ptr<RTConnection> HeldConnection(RTProtocol* protocol);

MgErr RTProtocolDisconnect(RTProtocol* protocol, bool reportLost);  // tells the host, and waits until it knows
bool HasDownloadSession(OrNull<JQContext*> context);  // what it has sent is being loaded

// When the last message was sent or carried out.
void NoteProtocolActivity();
bool RecentProtocolActivity();  // less than half a second ago
