// An application on another machine, as programs here know it: what they ask of it goes there, and the answers come later. Main loop;
// only releases come from any thread.
//
// It lives as long as there are references: its own refnums, and references to its units.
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

    // -- Its connection, which ends before it, or with it
    void SetConnection(const ClientConnection& connection) { m_connection = connection.Cookie(); }
    ClientConnectionPtr Connection() const { return std::static_pointer_cast<ClientConnection>(FindConnection(m_connection)); }
    void ConnectionEnded() { m_connection = 0; }
    const NCAddr& Peer() const { return m_peer; }
    // kConnClosedErr, kUnresponsiveErr
    [[nodiscard]] MgErr Connected(ClientConnectionPtr* connection) const;

    // -- References
    uint32_t NewRefnum() { return NewAppRef(); }                  // 0: no memory
    uint32_t NewMirroredRefnum() { return NewUncountedAppRef(); }  // for one that the peer gave; it ends with the connection
    uint32_t SelfRef() const { return m_selfRef; }                // lives as long as the object
    // To a unit there, which a local one without code stands for. A type of its connector pane: it may be called.
    [[nodiscard]] MgErr MakeProxyKQRef(uint32_t appRef, const QualifiedName& name, const TDR& typeOrNone, bool clonesHere, KQRef** ref);
    [[nodiscard]] MgErr MakeKQRefForOwner(Gexon* pxCallee, int32_t classId, KQRef** ref);  // one more to a unit that has one
    // To an object there. It belongs to the unit, or without one to the connection.
    [[nodiscard]] MgErr NewProxyJQObjRef(OrNull<Gexon*> owner, int32_t classId, JQObroFlags flags, JQObjRef** ref);

    // The answer goes to the request, which *async gets; kInProgressErr. After an error the request is gone. Its cookie, by which the
    // answer finds it, stands in the packet already.
    template <class Request, class Out>
    static MgErr Send(ClientConnection& connection, TCPServerPacket& packet, std::unique_ptr<Request> request, Out** async)
    {
        if (const MgErr err = request->GetCookie() ? connection.SendPacket(packet) : kMemErr)
            return err;
        *async = request.get();
        AddAsyncRef(request.release());
        return kInProgressErr;
    }

    // Ends one that waits. False: it is null, or has ended already.
    bool EndRequest(OrNull<AsyncRef*> request, MgErr err, const std::string& textOrNone, OrNull<ConnInfo*> reply);
    static void TimeIsUp(void* cookie);  // for the timer of a request that waits no longer: kUnresponsiveErr

    // -- AppRefCore
    MgErr GetRefByName(uint32_t appRef, const QualifiedName& name, const KQRefRequest& request, KQRef** ref, GetKQAsyncRef** async) override;
    MgErr GetRefByPath(uint32_t appRef, ConstPath path, const KQRefRequest& request, KQRef** ref, OrNull<GetKQAsyncRef**> async) override;  // async isn't null here
    void CheckKQRefObj(KQRef* ref) override {}

    MgErr KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr AppAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr AppDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr GetObjRef(uint32_t kqRefOrNone, uint32_t objRefOrNone, const TDR& type, PeersWord word, OrNull<LStrHandle> lastText,
                    OrNull<_LStrArray**> names, PeersWord nextWord, OrNull<LStrHandle> text, uint32_t unused, JQObjRef** ref, std::string* errorText,
                    GetObjAsyncRef** async) override;  // one of the first two is needed

    MgErr ReleaseAppRef(uint32_t appRef) override;
    MgErr Release(KQRef* ref) override;
    int32_t DieIfUnreferenced() override;

    // Those of a unit's own end with it: a release leaves them alone.
    MgErr ReleaseObjRef(JQObjRef* ref) override;
    MgErr DestroyObjRef(JQObjRef* ref) override;
    MgErr ReleaseProjRef(ProjRef* ref) override;
    MgErr DestroyProjRef(ProjRef* ref) override;
    MgErr ReleaseJQTargetRef(JQTargetRef* ref) override;
    MgErr DestroyJQTargetRef(JQTargetRef* ref) override;
    MgErr ObjAttrVector(JQObjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ObjDoMethod(JQObjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastObjRef(JQObjRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                         TypeCastAsyncRef** async) override;
    MgErr ProjAttrVector(ProjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ProjDoMethod(ProjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastProjRef(ProjRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                          TypeCastAsyncRef** async) override;
    MgErr TypeCastKQRef(KQRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText, TypeCastAsyncRef** async) override;
    MgErr JQTargetAttrVector(JQTargetRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr JQTargetDoMethod(JQTargetRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastJQTargetRef(JQTargetRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                              TypeCastAsyncRef** async) override;

    bool Equal(const AppRefCore* other) const override;  // the same machine and port, and both are connected. Any thread
    bool IsThisApp() const override { return false; }
    void DPrintfAppRef(OrNull<const char*> format, ...) const override;

private:
    ~ProxyApp() override;
    void Notify(std::unique_ptr<CntxtNotification> notification) override;
    bool WantsNotification(CntxtNotificationKind kind) override { return kind == kContextEnding; }

    void End();
    [[nodiscard]] MgErr ReleaseUnit(KQRef* ref);
    void UnitHasNoRefs(Gexon* standIn);
    // The peer's number of it. kBadAppRefErr, kBadObjRefErr: he doesn't know it. A unit that he doesn't know is 0.
    [[nodiscard]] MgErr ServerRefOf(const ClientConnection& connection, CRefPair ClientConnection::*pairs, uint32_t clientRef,
                                    uint32_t* server) const;

    MgErr GetRemoteKQRefCommon(uint32_t appRef, OrNull<ConstPath> path, const QualifiedName& name, const KQRefRequest& wanted, KQRef** ref,
                               GetKQAsyncRef** async);
    struct Asked;
    template <class Request, class Out> MgErr Ask(const Asked& whom, MemberRequest message, std::unique_ptr<Request> request, Out** async);
    MgErr AskProperties(const Asked& whom, const PropertyCall& call, VectorOutcome* outcome);
    MgErr CallMethod(const Asked& whom, const JQMethCallRec& call, MethodOutcome* outcome);
    MgErr Cast(CRefPair ClientConnection::*pairs, TSMessage message, uint32_t clientRef, const TDR& from, const TDR& to, PeersWord flags,
               TypeCastAsyncRef** async);

    const std::string m_machine;
    const NCAddr m_peer;
    const uint32_t m_selfRef;
    std::atomic<uint32_t> m_connection = 0;  // its cookie
    uint32_t m_kqroRefCount = 0;             // references to units
};
