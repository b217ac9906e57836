// Objects of panels that this engine and its peer refer to by different numbers, and calls to such objects that the peer hasn't
// answered yet. Any thread may use them.
#pragma once
#include "components/Forward.h"
#include "core/threads/Lock.h"
#include <deque>
#include <span>
#include <vector>

class AsyncRef;

// An object, and the data by which the peer finds it until it has a number for it.
struct JQObjReferenceInfo {
    uint32_t local;
    uint32_t remote;       // the peer's number; 0: none yet
    uint32_t dataSpace;    // of its unit, in this engine; in messages: the sender's number for the object
    uint32_t recipeA;      // the object's number on the panel
    uint32_t hostChannel;  // the host's number for the object's unit
    uint32_t recipeB[3];   // the object's key, the kind of its part, and the number of that part
};
static_assert(sizeof(JQObjReferenceInfo) == 32);

// Takes the next record from the bytes of a message. Returns false if they don't hold a complete one.
bool ReadObjRefMappingRecord(std::span<const uint8_t>* bytesInOut, JQObjReferenceInfo* info);

// Maps the numbers. All functions use the first record that matches, and return kArgErr if there is none.
class RJQObjectReferenceMapping {
public:
    MgErr AddJQObjRefPair(uint32_t localRef, uint32_t remoteRef) { return Add({localRef, remoteRef, 0, 0, 0, {}}); }
    MgErr Add(const JQObjReferenceInfo& info);  // returns kMemErr
    MgErr Delete(uint32_t localRef);
    MgErr AssociateRemoteRefWithLocalRef(uint32_t localRef, uint32_t remoteRef);
    MgErr AssociateLocalRefWithRemoteRef(uint32_t localRef, uint32_t remoteRef);
    void UnresolveAll();  // call after the peer has disconnected: its numbers are no longer valid
    MgErr GetNext(JQObjReferenceInfo* info);  // removes the first record and returns it
    // `info` may be null.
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

// Calls waiting for their answers, by the sequence numbers of their messages. Code that takes a call out has to finish and delete it.
class RJQAsyncRefList {
public:
    MgErr Add(AsyncRef* ref, uint32_t sequence, uint32_t localRef, OrNull<const Gexon*> unit);  // returns kMemErr
    AsyncRef* Get(uint32_t sequence, uint32_t* localRef);  // takes a call out; null if there is none with that number
    void Renumber(uint32_t formerSequence, uint32_t sequence);  // call when the message has got its final number
    // Returns the result for the caller of a call whose message was, or with an error wasn't, sent. kInProgressErr: `ref` will get the
    // answer. After any other result the caller owns `ref` again, which may be null.
    MgErr AfterSending(MgErr err, OrNull<const AsyncRef*> ref, uint32_t sequence);
    // Ends all calls with an error, the newest first; with `unit`, only those of that unit.
    void SignalAll(MgErr err, OrNull<const Gexon*> unit = nullptr);
    bool IsEmpty();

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
