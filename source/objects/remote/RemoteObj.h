// Objects whose state changes only by methods that are committed to them, so that the same changes reach their
// mirrors. One instance is the server, the others are its clients; channels carry what is committed from one to the
// other, inside the process or over the network.
//
// Any thread may commit to an object, and add or remove its channels. Finding one by its server reference is safe on any
// thread; using it is for those who know that it stays.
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
    // What came from the other side goes to the object that it names; exceptRefOrNone leaves out the channel it came by.
    virtual MgErr ReceiveCommit(const RTransaction& transaction, uint32_t exceptRefOrNone);
    virtual MgErr ReceiveCommit(RDomain rDomain, BinDataReader& reader, uint32_t exceptRefOrNone);
    virtual bool IsLocal() const { return false; }
    // Something couldn't be sent. The peer would go on with what is no longer so: better it comes anew.
    virtual void MissesChange(MgErr why) {}
};

class RemoteObj : public LocalRef, public TxCommitter {
public:
    explicit RemoteObj(RDomain rDomain, bool isServer);
    ~RemoteObj() override;

    // Null, reported: there is none.
    static RemoteObj* Find(uint32_t serverRef, RDomain rDomain);
    static int32_t LiveCount();

    uint32_t Domain() const { return m_rDomain; }
    uint32_t ServerRef() const { return m_serverRef; }
    bool IsServer() const { return m_isServer; }
    virtual void SetServerRef(uint32_t refOrNone) { m_serverRef = refOrNone; }
    virtual void ServerClientTransition(bool toServer);
    virtual bool InheritsFrom(QuadChar type) const { return false; }

    // The channel's owner removes it before it ends. Adding one twice, or null, does nothing. kMemErr.
    virtual MgErr AddRChannel(OrNull<RChannel*> channel);
    // Waits for what other threads are just sending by it. kArgErr: it wasn't there.
    virtual MgErr RemoveRChannel(OrNull<RChannel*> channel);
    virtual bool ObservedByRChannel(RChannel* channel) const;
    size_t CountChannels() const;

    // To all channels but one (0: to all).
    virtual CallReturned Commit(const RTransaction& transaction, uint32_t exceptRefOrNone);
    virtual CallReturned Commit(const AsyncMethod& method, uint32_t exceptRefOrNone);
    // On this object itself.
    virtual CallReturned CommitLocal(const AsyncMethod& method);
    virtual CallReturned CommitLocal(const RTransaction& transaction);
    [[nodiscard]] virtual MgErr CommitLocal(BinDataReader& reader, CallReturned* result);

    void CommitTransaction(const RTransaction& transaction) override { Commit(transaction, 0); }
    void MirrorsMissChange(MgErr why);  // one that couldn't even be committed

private:
    template <class Send> void ForEachChannel(uint32_t exceptRefOrNone, Send send);  // send(RChannel*)
    void ExecuteThroughStream(const RTransaction& transaction);
    bool Lists(const RChannel* channel) const;  // under the lock

    uint32_t m_rDomain;
    bool m_isServer;
    uint32_t m_serverRef;
    boost::container::small_vector<RChannel*, 2> m_channels;  // mostly the object's own
};

// Delivers to an object of this process.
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
