// Objects that are changed only by committing methods to them, so that their mirrors on other machines get the
// same changes. One instance is the server, the others are its clients. Channels carry the committed methods
// between them, inside the process or over the network.
//
// Any thread may commit to an object, and add or remove channels. Any thread may also find an object by its server
// reference, but may use it only if it is sure that the object isn't deleted meanwhile.
#pragma once
#include "objects/remote/LocalRef.h"
#include "objects/remote/RTransaction.h"
#include "objects/remote/TxBuilder.h"
#include <boost/container/small_vector.hpp>

namespace fq::jq::remoteobject {

class RChannel : public LocalRef {
public:
    virtual MgErr SendCommit(const RTransaction& transaction) = 0;
    virtual MgErr SendCommit(uint32_t serverRef, const AsyncMethod& method) = 0;
    // Passes a commit from the other side to the object that it names. exceptRefOrNone is the channel by which it
    // came; the commit isn't sent back there.
    virtual MgErr ReceiveCommit(const RTransaction& transaction, uint32_t exceptRefOrNone);
    virtual MgErr ReceiveCommit(RDomain rDomain, BinDataReader& reader, uint32_t exceptRefOrNone);
    virtual bool IsLocal() const { return false; }
    // Called if a change couldn't be sent. The other side would go on with an outdated state, so it should connect
    // again.
    virtual void MissesChange(MgErr why) {}
};

class RemoteObj : public LocalRef, public TxCommitter {
public:
    explicit RemoteObj(RDomain rDomain, bool isServer);
    ~RemoteObj() override;

    // Returns null, and reports it, if there is no such object.
    static RemoteObj* Find(uint32_t serverRef, RDomain rDomain);
    static int32_t LiveCount();

    uint32_t Domain() const { return m_rDomain; }
    uint32_t ServerRef() const { return m_serverRef; }
    bool IsServer() const { return m_isServer; }
    virtual void SetServerRef(uint32_t refOrNone) { m_serverRef = refOrNone; }
    virtual void ServerClientTransition(bool toServer);
    virtual bool InheritsFrom(QuadChar type) const { return false; }

    // The channel's owner must remove it before deleting it. Adding null, or a channel twice, does nothing.
    // Returns kMemErr if memory runs out.
    virtual MgErr AddRChannel(OrNull<RChannel*> channel);
    // Waits until other threads have finished sending by the channel. Returns kArgErr if it wasn't added.
    virtual MgErr RemoveRChannel(OrNull<RChannel*> channel);
    virtual bool ObservedByRChannel(RChannel* channel) const;
    size_t CountChannels() const;

    // Send to all channels except exceptRefOrNone; 0 sends to all.
    virtual CallReturned Commit(const RTransaction& transaction, uint32_t exceptRefOrNone);
    virtual CallReturned Commit(const AsyncMethod& method, uint32_t exceptRefOrNone);
    // Carry out methods on this object only.
    virtual CallReturned CommitLocal(const AsyncMethod& method);
    virtual CallReturned CommitLocal(const RTransaction& transaction);
    [[nodiscard]] virtual MgErr CommitLocal(BinDataReader& reader, CallReturned* result);

    void CommitTransaction(const RTransaction& transaction) override { Commit(transaction, 0); }
    void MirrorsMissChange(MgErr why);  // call for a change that couldn't even be committed

private:
    template <class Send> void ForEachChannel(uint32_t exceptRefOrNone, Send send);  // send(RChannel*)
    void ExecuteThroughStream(const RTransaction& transaction);
    bool Lists(const RChannel* channel) const;  // call with the lock held

    uint32_t m_rDomain;
    bool m_isServer;
    uint32_t m_serverRef;
    boost::container::small_vector<RChannel*, 2> m_channels;  // most objects have only their own channel
};

// Delivers commits to an object in this process.
class LocalChannel : public RChannel {
public:
    explicit LocalChannel(RemoteObj* target) : m_target(target) {}
    MgErr SendCommit(const RTransaction& transaction) override;
    MgErr SendCommit(uint32_t serverRef, const AsyncMethod& method) override;
    bool IsLocal() const override { return true; }

private:
    RemoteObj* m_target;
};

}  // namespace fq::jq::remoteobject
