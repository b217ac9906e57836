// What somebody sends to read or write properties elsewhere, or to call a method, and what becomes of the answer: the other half of
// ParamVector. Panels and hosts use it, too, over connections of their own.
#pragma once
#include "remotecall/Messages.h"
#include "remotecall/ParamVector.h"
#include "server/AsyncRef.h"
#include "types/kinds/RefVisitor.h"

struct MemberRequest {
    static constexpr auto kWithoutHeader = TSMessage(0x7FFFFFFF);

    TSMessage message = kWithoutHeader;
    uint32_t uniqueID = 0;
    uint32_t ref = 0;                   // as the other side knows it
    int32_t classId = 0;
    bool isMethod = false;
    int32_t method = -1;
    uint64_t ownFlags = 0;              // of the method
    uint32_t count = 0;                 // the properties, or the parameters
    const JQObjParamRec* entries = nullptr;
    PropMethOptions options = {};
};

// kMemErr, or what a value can't be converted with.
[[nodiscard]] MgErr CliFlattenParamVector(const MemberRequest& request, uint32_t peerVersion, TCPServerParamPacket* packet);
// Without a header, for other protocols. The connection of remote calls says for which version; 0: this engine's. The block is the
// caller's, for DSDisposePtr; null after an error.
// connection: the connection's, or 0 for a peer of this engine's own version.
[[nodiscard]] MgErr FlattenAttrVectorForConnection(const MemberRequest& request, uint32_t connection, uint8_t** block, uint32_t* size);

// Of the message that a connection has brought for a request. It may be empty.
struct ReplyReader : TCPPacketInflateHelper {
    ReplyReader(const AsyncRef& request, ConnInfo& reply);
};

// An answer, wherever it came from.
struct MemberReply {
    TCPPacketInflateHelper& reader;
    uint32_t peerVersion;
    // Numbers of references mean something to the other side only: puts ones of this engine in their place. One that it refuses
    // becomes 0. Null: they stay.
    RefVisitor makeLocal;
};

// What waits for such an answer. Each value goes where the caller wants it, if it is of the type for which there is room.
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
    const uint32_t kqRefnum;  // of the unit whose method it is; 0: none

private:
    void ReadReply(ConnInfo* connection) override;
    void Read(const MemberReply& reply);
    void NoteAutoRelease() const;
};
