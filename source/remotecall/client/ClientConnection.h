// The client's end of a connection to another engine, used by one ProxyApp. Main loop only.
#pragma once
#include "remotecall/client/RefPairs.h"
#include "remotecall/ConnInfo.h"

class ProxyApp;

class ClientConnection final : public ConnInfo {
public:
    // The limit covers everything until the peer has greeted; -1: none.
    ClientConnection(const std::string& machine, const NCAddr& peer, int32_t timeoutMs, ProxyApp* app);

    // Connects, and returns kInProgressErr. The requests that wait for the application end when the peer has greeted, or can't be
    // reached.
    [[nodiscard]] MgErr Connect();
    bool IsOpening() const { return !IsEstablished(); }
    void LetGo();  // call when the application no longer needs the connection

    // Returns 0, or the reason why no requests can be sent.
    MgErr Status() const;
    // Checks whether the peer still answers. *waiter is null if the peer has just done so.
    [[nodiscard]] MgErr CheckNow(CheckConnAsyncRef** waiter);
    [[nodiscard]] MgErr SetPingTiming(int32_t count, OrNull<const JQObjParamRec*> parameters);

    // References from the peer, by kind. The peer's reference is released when this engine's is.
    CRefPair jqObjRefs{kTSReleaseObjRef}, kqRefs{kTSReleaseRef}, projRefs{kTSReleaseProjRef}, jqTargetRefs{kTSReleaseJQTargetRef},
        jqAppRefs{kTSReleaseJQAppRef};
    void ReleaseServerRef(CRefPair& pairs, uint32_t clientRef);  // removes the pair, and tells the peer
    void GiveBack(TSMessage release, uint32_t serverRef);     // for a reference that the peer has just sent, and that isn't needed here

    bool IsServer() const override { return false; }
    void HandleUserChangeIfClient() override;
    void DBPrint(const char* title, LogLevel level) const override;
    RefVisitor GetProxifyingProc(const AsyncRef& request) override;
    // Refnums inside values are always the peer's. So this engine's own are sent as 0: there they could refer to something else.
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override;

private:
    MessageValidity CheckMessageValidity(TSMessage msg) const override;
    void HandleCompletedMessageSelf() override;
    void HandleReadWithError(MgErr err, const std::string& textOrNone) override;
    MgErr SendClose() override { return SendSimpleMessage(kTSClientBye, 0, CloseAfterwards); }
    void CloseSelf(MgErr whyOrNone) override;
    void LogHeader(LogLevel level, const char* title) const override;
    MgErr ConnectionAliveCheck() override;
    void ConnectionIsUnresponsive() override { EndRequests(kUnresponsiveErr); }

    MgErr Connected();
    void HandleGreeting();
    void EndRequests(MgErr err, const std::string& textOrNone = "");
    void EndRequest(MgErr err, const std::string& textOrNone, OrNull<ConnInfo*> reply);  // ends the request that the last message answers
    void ReleaseLocalRefs();
    const CRefPair& PairsOf(int32_t classId) const;

    ProxyApp* m_app;  // null after LetGo
};
using ClientConnectionPtr = std::shared_ptr<ClientConnection>;
