// Collects methods into transactions. Begins nest: the outermost end hands the transaction to the committer. What is
// begun and ended while a commit runs is committed right after it, never inside. Any thread may begin and end: what
// overlaps makes one transaction.
#pragma once
#include "core/Types.h"
#include "core/threads/Lock.h"
#include "objects/remote/RTransaction.h"
#include <list>

namespace fq::jq::remoteobject {

class TxCommitter {
public:
    virtual void CommitTransaction(const RTransaction& transaction) = 0;

protected:
    ~TxCommitter() = default;
};

class TxBuilder {
public:
    // Without a committer the builder does nothing but execute. With a local executor each method also runs on that
    // object at once. Both outlive the builder.
    TxBuilder(OrNull<TxCommitter*> committerToKeep, OrNull<RemoteObj*> localExecutorToKeep, uint32_t serverRefOrNone, RDomain rDomain);
    virtual ~TxBuilder() = default;
    TxBuilder(const TxBuilder&) = delete;
    TxBuilder& operator=(const TxBuilder&) = delete;

    // Each begin that gave 0 needs its end. kMemErr; kArgErr: the transaction before belongs to something else.
    [[nodiscard]] virtual MgErr BeginTransaction(RTxID txID, bool lockUI = false, bool forceEnd = false);
    [[nodiscard]] virtual MgErr BeginTransaction(const AsyncMethod& method, RTxID txID, bool lockUI = false, bool forceEnd = false);
    virtual MgErr EndTransaction();

    void SetServerRef(uint32_t serverRefOrNone);

private:
    bool HasMethods() const { return m_open && !m_open->Methods().empty(); }
    void ExecuteLocally(const AsyncMethod& method);
    MgErr Open(RTxID txID, bool lockUI);
    using OwnLock = Lock<"TxBuilder">;
    void Flush(std::unique_lock<OwnLock>& lock);
    void CommitQueue(std::unique_lock<OwnLock>& lock);

    OwnLock m_lock;  // of all that follows. It is free while methods run and transactions are committed
    CountedPtr<RTransaction> m_open;
    uint32_t m_depth = 0;
    TxCommitter* m_committer;
    RemoteObj* m_localExecutor;
    uint32_t m_serverRef;
    uint32_t m_rDomain;
    std::list<CountedPtr<RTransaction>> m_queue;  // each unit has builders, and hardly one ever queues anything
    int32_t m_committing = 0;
};

// One transaction of all that is begun and ended until the end of the scope.
class AutoTransaction {
public:
    AutoTransaction(TxBuilder& builder, RTxID id) : m_builder(builder), m_isOpen(builder.BeginTransaction(id) == kNoErr) {}
    ~AutoTransaction()
    {
        if (m_isOpen)
            (void)m_builder.EndTransaction();
    }
    AutoTransaction(const AutoTransaction&) = delete;
    AutoTransaction& operator=(const AutoTransaction&) = delete;

private:
    TxBuilder& m_builder;
    const bool m_isOpen;
};

}  // namespace fq::jq::remoteobject
