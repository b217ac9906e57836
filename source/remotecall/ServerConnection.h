// The server's end of a connection, with all references that this engine has given to the client. Main loop only.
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

    JQContext* Context() const;  // in which the client's requests run. Null if it has ended
    uint32_t GetAppRefnum() const;                     // refnum of that context's application; 0 if it has ended

    // Remembers a reference that a request returns to the client, so that it is released when the client disconnects. Adding it again
    // has no effect. Returns kMemErr.
    MgErr AddKQRef(uint32_t ref) { return Add(kKQRefs, ref); }
    MgErr AddObjRef(uint32_t ref) { return Add(kObjRefs, ref); }
    MgErr AddProjRef(uint32_t ref) { return Add(kProjRefs, ref); }
    MgErr AddTargetRef(uint32_t ref) { return Add(kTargetRefs, ref); }
    MgErr AddAppRef(uint32_t ref) { return Add(kAppRefs, ref); }

    // Reference numbers are easy to guess, and others hold references as well: so a client may only use those that it was given.
    enum RefKind { kKQRefs, kObjRefs, kProjRefs, kTargetRefs, kAppRefs, kRefKinds };
    MgErr Add(RefKind kind, uint32_t ref);
    void GiveBack(RefKind kind, uint32_t ref);  // the client doesn't get the reference after all
    static void ReleaseRef(RefKind kind, uint32_t ref);  // call if the client has disconnected before it got the reference
    static RefKind KindOf(int32_t classId);
    static const JQContext* ContextOf(RefKind kind, uint32_t ref);  // null if the reference isn't valid, or leads to another engine
    void GiveUp(const JQContext* application);  // releases all references to that application
    bool Holds(RefKind kind, uint32_t ref) const;  // also true for the application that the client has connected to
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
    void HasToRead() override;
    bool ListensDuringWaits() const override { return true; }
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
    OccurWait m_patience = {};  // runs while the client doesn't read its answers
};

// Decides whether a context serves a client with these credentials. The component that manages users implements it.
class IServerUserAccess {
public:
    virtual bool MayConnect(const JQContext* context, const std::string& credentialsOrNone) { return true; }
};

// A context with settings or a port of its own is an application of its own. Any other context belongs to the application that created
// it.
const JQContext* ApplicationOf(OrNull<const JQContext*> context);
// Asks whether an application of this engine admits a client that has reached it through another application.
void AskWhetherAppAdmits(const JQContext* application, uint32_t ip, std::function<void(bool isAllowed)> answer);

void TSCloseAllServerConns(OrNull<const JQContext*> context);  // null: of all contexts
// Call after the access settings of a context have changed: clients that are no longer allowed are told, and disconnected.
void TSHandleACLChange(JQContext* context);
// Posts TSHandleACLChange, so that a client that has changed the settings itself first gets its answer.
void TSPostACLChange(JQContext* context);
