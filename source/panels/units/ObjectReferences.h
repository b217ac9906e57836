// Objects of panels that both sides refer to, each by its own number, and calls to them that the other side has not answered
// yet. Any thread.
#pragma once
#include "components/Forward.h"
#include "core/threads/Lock.h"
#include <deque>
#include <span>
#include <vector>

class AsyncRef;

// An object, and how to find it on the other side as long as that has no number for it.
struct JQObjReferenceInfo {
    uint32_t local;
    uint32_t remote;       // 0: none yet
    uint32_t dataSpace;    // of its unit, here; on the wire the sender's number of the object
    uint32_t recipeA;      // the number that it has on the panel
    uint32_t hostChannel;  // the host's number of its unit
    uint32_t recipeB[3];   // its key; the kind of the part that is meant, and which one
};
static_assert(sizeof(JQObjReferenceInfo) == 32);

// The next record of a message, which the bytes then start behind. False: they hold no whole one.
bool ReadObjRefMappingRecord(std::span<const uint8_t>* bytesInOut, JQObjReferenceInfo* info);

// Each finds the first that fits, and answers kArgErr when none does.
class RJQObjectReferenceMapping {
public:
    MgErr AddJQObjRefPair(uint32_t localRef, uint32_t remoteRef) { return Add({localRef, remoteRef, 0, 0, 0, {}}); }
    MgErr Add(const JQObjReferenceInfo& info);  // kMemErr
    MgErr Delete(uint32_t localRef);
    MgErr AssociateRemoteRefWithLocalRef(uint32_t localRef, uint32_t remoteRef);
    MgErr AssociateLocalRefWithRemoteRef(uint32_t localRef, uint32_t remoteRef);
    void UnresolveAll();  // the other side has gone, and with it its numbers
    MgErr GetNext(JQObjReferenceInfo* info);  // takes the first one out
    // The record may be null.
    MgErr GetByRemote(uint32_t remoteRef, OrNull<JQObjReferenceInfo*> info) const;
    MgErr GetRemoteRefOrRecipe(uint32_t localRef, uint32_t* remoteRef, OrNull<JQObjReferenceInfo*> info) const;
    int32_t NElts() const;
    void Clear();

private:
    JQObjReferenceInfo* Find(uint32_t JQObjReferenceInfo::*word, uint32_t value);
    MgErr Get(uint32_t JQObjReferenceInfo::*word, uint32_t value, OrNull<JQObjReferenceInfo*> info) const;

    mutable Lock<"RJQObjectReferenceMapping"> m_lock;
    std::deque<JQObjReferenceInfo> m_infos;
};

// Calls, known by the number of the message that asked. Who takes one out finishes and deletes it.
class RJQAsyncRefList {
public:
    MgErr Add(AsyncRef* ref, uint32_t sequence, uint32_t localRef, OrNull<const Gexon*> unit);  // kMemErr
    AsyncRef* Get(uint32_t sequence, uint32_t* localRef);  // null: none of that number
    void Renumber(uint32_t formerSequence, uint32_t sequence);  // the message that asks has got its number
    // What the caller hears whose message has been sent, or with an error hasn't. kInProgressErr: his reference gets the answer;
    // else it is his again. The reference may be null.
    MgErr AfterSending(MgErr err, OrNull<const AsyncRef*> ref, uint32_t sequence);
    // Ends them with an error, the newest first; with a unit, only those of that unit.
    void SignalAll(MgErr err, OrNull<const Gexon*> unit = nullptr);

private:
    struct Call {
        AsyncRef* ref;
        uint32_t extra, sequence;
        const Gexon* unit;
    };
    AsyncRef* TakeLast(OrNull<const Gexon*> unit);

    Lock<"RJQAsyncRefList"> m_lock;
    std::vector<Call> m_calls;
};
