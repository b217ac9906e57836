// The connection of one client, with all that this engine has handed out to him. Main loop.
#pragma once
#include "remotecall/ConnInfo.h"
#include "remotecall/HeldRefs.h"
#include "remotecall/SentTypes.h"
#include <array>
#include <functional>

class ServerConnection final : public ConnInfo {
public:
    ServerConnection(JQContext* context, const std::string& peerName, const NCAddr& peer, uint32_t socket);
    ~ServerConnection() override;

    JQContext* Context() const;  // in which his requests run. Null: it has ended
    uint32_t GetAppRefnum() const;                     // of that context's application; 0: there is none any more

    // What a request returns to the client is remembered, and released when he leaves. Once is enough. kMemErr
    MgErr AddKQRef(uint32_t ref) { return Add(kKQRefs, ref); }
    MgErr AddObjRef(uint32_t ref) { return Add(kObjRefs, ref); }
    MgErr AddProjRef(uint32_t ref) { return Add(kProjRefs, ref); }
    MgErr AddTargetRef(uint32_t ref) { return Add(kTargetRefs, ref); }
    MgErr AddAppRef(uint32_t ref) { return Add(kAppRefs, ref); }

    // Others hold references, too, and their numbers are no secret: for a client there are only those that he was given.
    enum RefKind { kKQRefs, kObjRefs, kProjRefs, kTargetRefs, kAppRefs, kRefKinds };
    MgErr Add(RefKind kind, uint32_t ref);
    void GiveBack(RefKind kind, uint32_t ref);  // the client doesn't get it after all
    static void ReleaseRef(RefKind kind, uint32_t ref);  // of a client who has gone before he got it
    static RefKind KindOf(int32_t classId);
    static const JQContext* ContextOf(RefKind kind, uint32_t ref);  // null: it leads nowhere, or to another engine
    void GiveUp(const JQContext* application);  // releases what leads there
    bool Holds(RefKind kind, uint32_t ref) const;  // also the application that he has connected to
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;

    SentTypes sentTypes;

    bool IsServer() const override { return true; }
    void CloseIfServer(OrNull<const JQContext*> context) override;  // null: whatever its context is
    void HandleACLChangeIfServer(JQContext* context) override;
    void DBPrint(const char* title, LogLevel level) const override;

private:
    bool HoldsAny(int32_t classId, uint32_t ref) const;

    struct RefKindProps;
    static const RefKindProps kRefKindProps[kRefKinds];

    MessageValidity CheckMessageValidity(TSMessage msg) const override;
    void HandleCompletedMessageSelf() override;
    void HandleReadWithError(MgErr err, const std::string& textOrNone) override;
    bool HearsWhoHasGone() const override { return false; }  // its requests may take long, and others wait
    MgErr SendClose() override;
    void CloseSelf(MgErr whyOrNone) override;
    void LogHeader(LogLevel level, const char* title) const override;

    void HandleGreeting();
    void HandleCredentials();
    void HandleRequest();
    bool MayConnect() const;
    MgErr NotAuthorized() const;
    void Refuse(TSMessage reply, MgErr err);
    void Release(RefKind kind);
    void ReleaseLast(RefKind kind);

    JQContext* const m_context;
    std::array<HeldRefs, kRefKinds> m_refs;
    std::string m_credentials;
};

// Whether a context serves a client who has said that about himself. The component that knows the users provides it.
class IServerUserAccess {
public:
    virtual bool MayConnect(const JQContext* context, const std::string& credentialsOrNone) { return true; }
};

// What has settings of its own, or a port, is an application of its own. All else belongs to the one that has made it.
const JQContext* ApplicationOf(OrNull<const JQContext*> context);
// Whether an application of this engine lets a client in who comes by way of another one.
void AskWhetherAppAdmits(const JQContext* application, uint32_t ip, std::function<void(bool isAllowed)> answer);

void TSCloseAllServerConns(OrNull<const JQContext*> context);  // null: of every context
void TSHandleACLChange(JQContext* context);                 // its access settings have changed: who isn't allowed any more is told, and goes
void TSPostACLChange(JQContext* context);                   // the same, but whoever has changed them gets his answer first
