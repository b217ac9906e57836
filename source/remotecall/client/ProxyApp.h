// Represents an application on another machine for the programs of this engine. Requests to it are sent to that machine, and the
// answers come later. Main loop only, but releases may come from any thread.
//
// The object lives as long as there are references to it or to its units.
#pragma once
#include "context/ContextNotify.h"
#include "context/TargetExecBehavior.h"
#include "remotecall/client/ClientConnection.h"
#include "remotecall/RequestVector.h"
#include "server/objects/JQObjRef.h"
#include "server/refs/KQRef.h"

class ProxyApp final : public AppRefCore, private CntxtObserver {
public:
    ProxyApp(JQContext* context, const std::string& machine, const NCAddr& peer);

    // -- Its connection, which ends before this object does, or together with it
    void SetConnection(const ClientConnection& connection) { m_connection = connection.Cookie(); }
    ClientConnectionPtr Connection() const { return std::static_pointer_cast<ClientConnection>(FindConnection(m_connection)); }
    void ConnectionEnded() { m_connection = 0; }
    const NCAddr& Peer() const { return m_peer; }
    // Gives the connection. Returns kConnClosedErr or kUnresponsiveErr if it can't be used.
    [[nodiscard]] MgErr Connected(ClientConnectionPtr* connection) const;

    // -- References
    uint32_t NewRefnum() { return NewAppRef(); }                  // returns 0 if there is no memory
    uint32_t NewMirroredRefnum() { return NewUncountedAppRef(); }  // for a refnum from the peer; ends with the connection
    uint32_t SelfRef() const { return m_selfRef; }                // lives as long as the object
    // Makes a reference to a remote unit, for which a local unit without code stands in. With a type for its connector pane, the unit
    // can be called.
    [[nodiscard]] MgErr MakeProxyKQRef(uint32_t appRef, const QualifiedName& name, const TDR& typeOrNone, bool clonesHere, KQRef** ref);
    [[nodiscard]] MgErr MakeKQRefForOwner(Gexon* pxCallee, int32_t classId, KQRef** ref);  // makes another reference to a unit that has one
    // Makes a reference to a remote object. It belongs to the unit `owner`, or to the connection if that is null.
    [[nodiscard]] MgErr NewProxyJQObjRef(OrNull<Gexon*> owner, int32_t classId, JQObroFlags flags, JQObjRef** ref);

    // Sends a request and returns kInProgressErr; *async gets the request, which receives the answer. After any other error the request
    // is deleted. The packet must already contain the request's cookie, by which the answer finds it.
    template <class Request, class Out>
    static MgErr Send(ClientConnection& connection, TCPServerPacket& packet, std::unique_ptr<Request> request, Out** async)
    {
        if (const MgErr err = request->GetCookie() ? connection.SendPacket(packet) : kMemErr)
            return err;
        *async = request.get();
        AddAsyncRef(request.release());
        return kInProgressErr;
    }

    // Ends a waiting request. Returns false if it is null or has ended already.
    bool EndRequest(OrNull<AsyncRef*> request, MgErr err, const std::string& textOrNone, OrNull<ConnInfo*> reply);
    static void TimeIsUp(void* cookie);  // for the timer of a request; ends it with kUnresponsiveErr

    // -- AppRefCore
    MgErr GetRefByName(uint32_t appRef, const QualifiedName& name, const KQRefRequest& request, KQRef** ref, GetKQAsyncRef** async) override;
    MgErr GetRefByPath(uint32_t appRef, ConstPath path, const KQRefRequest& request, KQRef** ref, OrNull<GetKQAsyncRef**> async) override;  // async isn't null here
    void CheckKQRefObj(KQRef* ref) override {}

    MgErr KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr AppAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr AppDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr GetObjRef(uint32_t kqRefOrNone, uint32_t objRefOrNone, const TDR& type, int32_t word, OrNull<LStrHandle> lastText,
                    OrNull<_LStrArray**> names, int32_t nextWord, OrNull<LStrHandle> text, uint32_t unused, JQObjRef** ref, std::string* errorText,
                    GetObjAsyncRef** async) override;  // one of the first two arguments is needed

    MgErr ReleaseAppRef(uint32_t appRef) override;
    MgErr Release(KQRef* ref) override;
    int32_t DieIfUnreferenced() override;

    // Units own some of these references, which end with their unit: releasing them does nothing.
    MgErr ReleaseObjRef(JQObjRef* ref) override;
    MgErr DestroyObjRef(JQObjRef* ref) override;
    MgErr ReleaseProjRef(ProjRef* ref) override;
    MgErr DestroyProjRef(ProjRef* ref) override;
    MgErr ReleaseJQTargetRef(JQTargetRef* ref) override;
    MgErr DestroyJQTargetRef(JQTargetRef* ref) override;
    MgErr ObjAttrVector(JQObjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ObjDoMethod(JQObjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastObjRef(JQObjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                         TypeCastAsyncRef** async) override;
    MgErr ProjAttrVector(ProjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ProjDoMethod(ProjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastProjRef(ProjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                          TypeCastAsyncRef** async) override;
    MgErr TypeCastKQRef(KQRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText, TypeCastAsyncRef** async) override;
    MgErr JQTargetAttrVector(JQTargetRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr JQTargetDoMethod(JQTargetRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastJQTargetRef(JQTargetRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                              TypeCastAsyncRef** async) override;

    bool Equal(const AppRefCore* other) const override;  // true for the same machine and port, if both are connected. Any thread
    bool IsThisApp() const override { return false; }
    void DPrintfAppRef(OrNull<const char*> format, ...) const override;

private:
    ~ProxyApp() override;
    void Notify(std::unique_ptr<CntxtNotification> notification) override;
    bool WantsNotification(CntxtNotificationKind kind) override { return kind == kContextEnding; }

    void End();
    [[nodiscard]] MgErr ReleaseUnit(KQRef* ref);
    void UnitHasNoRefs(Gexon* standIn);
    // Gives the peer's number for a reference; 0 for a unit that the peer doesn't know. Returns kBadAppRefErr or kBadObjRefErr for
    // others that it doesn't know.
    [[nodiscard]] MgErr ServerRefOf(const ClientConnection& connection, CRefPair ClientConnection::*pairs, uint32_t clientRef,
                                    uint32_t* server) const;

    MgErr GetRemoteKQRefCommon(uint32_t appRef, OrNull<ConstPath> path, const QualifiedName& name, const KQRefRequest& wanted, KQRef** ref,
                               GetKQAsyncRef** async);
    struct Asked;
    template <class Request, class Out> MgErr Ask(const Asked& whom, MemberRequest message, std::unique_ptr<Request> request, Out** async);
    MgErr AskProperties(const Asked& whom, const PropertyCall& call, VectorOutcome* outcome);
    MgErr CallMethod(const Asked& whom, const JQMethCallRec& call, MethodOutcome* outcome);
    MgErr Cast(CRefPair ClientConnection::*pairs, TSMessage message, uint32_t clientRef, const TDR& from, const TDR& to, int32_t flags,
               TypeCastAsyncRef** async);

    const std::string m_machine;
    const NCAddr m_peer;
    const uint32_t m_selfRef;
    std::atomic<uint32_t> m_connection = 0;  // the connection's cookie
    uint32_t m_kqroRefCount = 0;             // references to units
};
