// Collects methods into transactions. Transactions nest: when the outermost one ends, the committer receives all
// methods as one transaction. A transaction that begins and ends during a commit is committed right after it, not
// inside. Any thread may begin and end transactions; those that overlap become one.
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
    // If there is no committer, the builder only executes methods. If there is a local executor, each method also
    // runs on that object at once. Both must outlive the builder.
    TxBuilder(OrNull<TxCommitter*> committerToKeep, OrNull<RemoteObj*> localExecutorToKeep, uint32_t serverRefOrNone, RDomain rDomain);
    virtual ~TxBuilder() = default;
    TxBuilder(const TxBuilder&) = delete;
    TxBuilder& operator=(const TxBuilder&) = delete;

    // Each call that returns 0 needs a call of EndTransaction. Returns kMemErr if memory runs out, and kArgErr if
    // the previous transaction belongs to another object.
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

    OwnLock m_lock;  // protects the members after it; not held while methods run or transactions are committed
    CountedPtr<RTransaction> m_open;
    uint32_t m_depth = 0;
    TxCommitter* m_committer;
    RemoteObj* m_localExecutor;
    uint32_t m_serverRef;
    uint32_t m_rDomain;
    std::list<CountedPtr<RTransaction>> m_queue;  // a list, because each unit has builders but few of them ever queue anything
    int32_t m_committing = 0;
};

// Combines all transactions that begin and end inside the scope into one.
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
