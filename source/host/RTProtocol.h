// What one application context does with its development host: the connection, the channels, a download.
#pragma once
#include "core/lists/CookieJar.h"
#include "host/RTConnection.h"
#include <memory>
#include <vector>

class DownloadSession;
class LinkIdentity;
class RTExecBehavior;
struct ChanInfo;

namespace fq::jq::remoteobject {
class RChannel;
}

class RTProtocol {
public:
    enum State : int32_t { kListenerFailed = -1, kCreated, kAccepted = 2, kEstablished };

    explicit RTProtocol(uint32_t port);
    virtual ~RTProtocol();
    RTProtocol(const RTProtocol&) = delete;
    RTProtocol& operator=(const RTProtocol&) = delete;

    virtual MgErr Init(RTExecBehavior* behavior, int32_t argument);
    virtual MgErr unInit();
    virtual int32_t RTProtoServer() const { return 1; }
    virtual MgErr GetJQRTHostIP(uint32_t* ip) const { return 1; }
    virtual MgErr SetJQRTHostIP(uint32_t ip) { return 1; }

    JQContext* Context() const { return m_context; }
    RTConnection* ListedConnection() const;  // null: none that exists
    [[nodiscard]] MgErr AllocateConn(const NCAddr& peer);
    void SetDeploying(bool on);
    MgErr CleanUpConnection(bool reportLost);  // after the connection has ended, for whatever reason

    State state = kCreated;
    MgErr closingCode = kNoErr;  // not 0: the host is gone
    uint32_t hierarchyWord = 0;
    bool isRemoteExecEngine = false;
    CookieJar<ChanInfo*> channels;
    std::unique_ptr<DownloadSession> download;
    UHandle libraryTestResult = nullptr;  // for the answer to kOpTestDLLLoadable
    fq::jq::remoteobject::RChannel* RemoteChannel() const { return m_remoteChannel.get(); }

private:
    uint32_t m_port;
    JQContext* m_context = nullptr;
    RTConnection* m_connection = nullptr;
    bool m_deploying = false;
    std::unique_ptr<fq::jq::remoteobject::RChannel> m_remoteChannel;
};

inline constinit std::vector<RTProtocol*> gRTProtocolList;  // those that exist: ask it before you use one again
bool RTProtocolIsListed(const RTProtocol* protocol);

MgErr RTProtocolDisconnect(RTProtocol* protocol, bool reportLost);  // tells the host, and waits until it knows
MgErr RTProtocolShutdown(JQContext* context);
bool HasDownloadSession(JQContext* context);

// When the last message was sent or carried out.
void NoteProtocolActivity();
bool RecentProtocolActivity();  // less than half a second ago
