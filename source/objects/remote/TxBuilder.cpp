#include "objects/remote/TxBuilder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/remote/RemoteObj.h"
#include <utility>

namespace fq::jq::remoteobject {

namespace {
// Raises the counter until the end of the scope, also if the committer throws. The lock is released meanwhile.
class Committing {
public:
    Committing(int32_t* count, std::unique_lock<Lock<"TxBuilder">>* lock) : m_count(count), m_lock(lock)
    {
        ++*count;
        lock->unlock();
    }
    ~Committing()
    {
        m_lock->lock();
        --*m_count;
    }
    Committing(const Committing&) = delete;
    Committing& operator=(const Committing&) = delete;

private:
    int32_t* m_count;
    std::unique_lock<Lock<"TxBuilder">>* m_lock;
};
}  // namespace

TxBuilder::TxBuilder(OrNull<TxCommitter*> committerToKeep, OrNull<RemoteObj*> localExecutorToKeep, uint32_t serverRefOrNone, RDomain rDomain)
    : m_committer(committerToKeep), m_localExecutor(localExecutorToKeep), m_serverRef(serverRefOrNone), m_rDomain(rDomain)
{
}

MgErr TxBuilder::Open(RTxID txID, bool lockUI)
{
    MgErr err = kNoErr;
    if (!m_open)
        err = CodeOf([&] { return m_open = new RTransaction(m_rDomain, txID, m_serverRef, lockUI), kNoErr; });
    else if (m_depth == 0)
        err = m_open->Reset(m_rDomain, m_serverRef, txID, lockUI);
    if (!err)
        m_depth++;
    return err;
}

MgErr TxBuilder::BeginTransaction(RTxID txID, bool lockUI, bool forceEnd)
{
    std::unique_lock lock(m_lock);
    if (!m_committer)
        return kNoErr;
    if (forceEnd && m_open) {
        DBG_REPORT(kDWarnInternal, "Begin new transaction and force end previous one is never tested and may not work as expected");
        Flush(lock);
    }
    if (m_depth == 0 && HasMethods()) {
        DBG_REPORT(kDWarnInternal, "Previous Transaction not completed yet!");
        Flush(lock);
    }
    return Open(txID, lockUI);
}

void TxBuilder::ExecuteLocally(const AsyncMethod& method)
{
    if (!m_localExecutor)
        return;
    std::unique_lock lock(m_lock);
    const Committing committing(&m_committing, &lock);
    method.Execute(m_localExecutor);
}

MgErr TxBuilder::BeginTransaction(const AsyncMethod& method, RTxID txID, bool lockUI, bool forceEnd)
{
    ExecuteLocally(method);
    std::unique_lock lock(m_lock);
    if (!m_committer)
        return kNoErr;
    if (m_depth > 0 && !forceEnd) {
        m_depth++;
        if (lockUI && m_open)
            m_open->SetLockUI(1);
    } else {
        lock.unlock();
        if (const MgErr err = BeginTransaction(txID, lockUI, forceEnd))
            return err;
        lock.lock();
    }
    const MgErr err = CodeOf([&] {
        if (!m_open)
            return kMemErr;
        m_open->Add(CountedPtr<RMethod>(method.Clone()));
        return kNoErr;
    });
    if (err)
        m_depth--;  // callers don't end a transaction whose begin has failed
    return err;
}

MgErr TxBuilder::EndTransaction()
{
    std::unique_lock lock(m_lock);
    if (!m_committer || m_depth == 0 || --m_depth > 0)
        return kNoErr;
    return CodeOf([&] { Flush(lock); });  // destructors of scopes call this, so it must not throw
}

void TxBuilder::SetServerRef(uint32_t serverRefOrNone)
{
    std::unique_lock lock(m_lock);
    if (serverRefOrNone == m_serverRef)
        return;
    if (m_serverRef && serverRefOrNone)
        DBG_REPORT(kDWarnInternal, "Changing the m_ServerRef from " << m_serverRef << " serverRef " << serverRefOrNone);
    if (HasMethods()) {
        DBG_REPORT(kDWarnInternal, "Should not change the serverRef when transaction has pending methods");
        Flush(lock);
    }
    m_open = nullptr;
    m_serverRef = serverRefOrNone;
}

static void Commit(TxCommitter* committer, const RTransaction& transaction, int32_t* count, std::unique_lock<Lock<"TxBuilder">>* lock)
{
    const MgErr err = CodeOf([&] {
        const Committing committing(count, lock);
        committer->CommitTransaction(transaction);
    });
    if (err)
        DBG_REPORT(kDWarn, "a transaction is lost: " << err);
}

void TxBuilder::Flush(std::unique_lock<Lock<"TxBuilder">>& lock)
{
    if (!m_committer)
        return;
    const bool isEmpty = !HasMethods();
    const CountedPtr<RTransaction> ended = std::move(m_open);
    if (m_committing && !isEmpty && CodeOf([&] { m_queue.push_back(ended); }) == kNoErr)
        DBG_REPORT(kDPrintf, "Creating new transaction while commiting previous one. It will be queued");
    else if (!isEmpty)
        // Also if there is no memory to queue the transaction: a client may wait for its effects.
        Commit(m_committer, *ended, &m_committing, &lock);
    if (!m_committing)
        CommitQueue(lock);
}

void TxBuilder::CommitQueue(std::unique_lock<Lock<"TxBuilder">>& lock)
{
    while (!m_queue.empty() && m_committer) {
        const CountedPtr<RTransaction> first = std::move(m_queue.front());
        m_queue.pop_front();
        Commit(m_committer, *first, &m_committing, &lock);
    }
    m_queue.clear();
}

}  // namespace fq::jq::remoteobject
