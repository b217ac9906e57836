// Requests to read or write properties on another machine, or to call a method there, and their answers: the sender's counterpart of
// ParamVector. Panels and hosts also use them, over connections of their own.
#pragma once
#include "remotecall/Messages.h"
#include "remotecall/ParamVector.h"
#include "server/AsyncRef.h"
#include "types/kinds/RefVisitor.h"

struct MemberRequest {
    static constexpr auto kWithoutHeader = TSMessage(0x7FFFFFFF);

    TSMessage message = kWithoutHeader;
    uint32_t uniqueID = 0;
    uint32_t ref = 0;                   // the peer's number for the addressee
    int32_t classId = 0;
    bool isMethod = false;
    int32_t method = -1;
    uint64_t ownFlags = 0;              // of the method
    uint32_t count = 0;                 // of the properties or parameters
    const JQObjParamRec* entries = nullptr;
    PropMethOptions options = {};
};

// Returns kMemErr, or the error from converting a value.
[[nodiscard]] MgErr CliFlattenParamVector(const MemberRequest& request, uint32_t peerVersion, TCPServerParamPacket* packet);
// Writes a request without a header, for other protocols, in the version of the given remote-call connection; 0: in this engine's
// version. The caller frees the block with DSDisposePtr. After an error it is null.
[[nodiscard]] MgErr FlattenAttrVectorForConnection(const MemberRequest& request, uint32_t connection, uint8_t** block, uint32_t* size);

// Reads the message that a connection has received for a request. It may be empty.
struct ReplyReader : TCPPacketInflateHelper {
    ReplyReader(const AsyncRef& request, ConnInfo& reply);
};

// An answer from any kind of connection.
struct MemberReply {
    TCPPacketInflateHelper& reader;
    uint32_t peerVersion;
    // Replaces the reference numbers in the answer, which only the peer knows, by references of this engine. A reference that it
    // refuses becomes 0. Null: the numbers remain as they are.
    RefVisitor makeLocal;
};

// Waits for the answer to a request for properties. Each value is stored where the caller wants it, if it has the type that is expected
// there.
class PropAsyncRef final : public PropAsyncRefBase {
public:
    PropAsyncRef(AppRefCore* app, int32_t classId, uint32_t count, JQObjParamRec* entriesToKeep, OrNull<Gexon*> owner)
        : PropAsyncRefBase(app, classId, count, entriesToKeep), ownerKQ(owner) {}
    const char* GetClassString() const override { return "PropAsyncRef"; }
    Gexon* GetOwnerKQ() const override { return ownerKQ; }
    void DBPrint(const char* prefix) const override;

    void FinishWith(const MemberReply& reply) override;

    Gexon* const ownerKQ;

private:
    void ReadReply(ConnInfo* connection) override;
    void Read(const MemberReply& reply);
};

class ProxyAppMethAsyncRef final : public MethAsyncRef {
public:
    ProxyAppMethAsyncRef(OrNull<AppRefCore*> app, int32_t classId, int32_t method, int32_t count, OrNull<JQObjParamRec*> parametersToKeep,
                         OrNull<Gexon*> owner, uint32_t kqRefOrNone)
        : MethAsyncRef(app, classId, method, count, parametersToKeep), owKQ(owner), kqRefnum(kqRefOrNone) {}
    const char* GetClassString() const override { return "ProxyAppMethAsyncRef"; }
    Gexon* GetOwnerKQ() const override { return owKQ; }
    void DBPrint(const char* prefix) const override;

    void FinishWith(const MemberReply& reply) override;

    Gexon* const owKQ;
    const uint32_t kqRefnum;  // the unit whose method it is; 0: none

private:
    void ReadReply(ConnInfo* connection) override;
    void Read(const MemberReply& reply);
    void NoteAutoRelease() const;
};
