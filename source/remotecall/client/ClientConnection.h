// This engine's end of a connection to another engine, for one ProxyApp. Main loop.
#pragma once
#include "remotecall/client/RefPairs.h"
#include "remotecall/ConnInfo.h"

class ProxyApp;

class ClientConnection final : public ConnInfo {
public:
    // The limit is for all until the peer has greeted; -1: none.
    ClientConnection(const std::string& machine, const NCAddr& peer, int32_t timeoutMs, ProxyApp* app);

    // kInProgressErr: what waits for the application ends once the peer has greeted, or can't be reached.
    [[nodiscard]] MgErr Connect();
    bool IsOpening() const { return !IsEstablished(); }
    void LetGo();  // the application needs it no more

    // 0, or why nothing can be asked.
    MgErr Status() const;
    // Whether the peer still answers. Null in *waiter: he has just done so.
    [[nodiscard]] MgErr CheckNow(CheckConnAsyncRef** waiter);
    [[nodiscard]] MgErr SetPingTiming(int32_t count, OrNull<const JQObjParamRec*> parameters);

    // By the kinds of things. What the peer gave is released there when this engine's own reference is.
    CRefPair jqObjRefs{kTSReleaseObjRef}, kqRefs{kTSReleaseRef}, projRefs{kTSReleaseProjRef}, jqTargetRefs{kTSReleaseJQTargetRef},
        jqAppRefs{kTSReleaseJQAppRef};
    void ReleaseServerRef(CRefPair& pairs, uint32_t clientRef);  // the pair ends, and the peer is told
    void GiveBack(TSMessage release, uint32_t serverRef);     // what the peer has just given, and nobody here takes

    bool IsServer() const override { return false; }
    void HandleUserChangeIfClient() override;
    void DBPrint(const char* title, LogLevel level) const override;
    RefVisitor GetProxifyingProc(const AsyncRef& request) override;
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
    void EndRequest(MgErr err, const std::string& textOrNone, OrNull<ConnInfo*> reply);  // the one that the received message answers
    void ReleaseLocalRefs();
    const CRefPair& PairsOf(int32_t classId) const;

    ProxyApp* m_app;  // null: it has let go
};
using ClientConnectionPtr = std::shared_ptr<ClientConnection>;
