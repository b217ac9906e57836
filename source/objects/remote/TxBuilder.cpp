#include "objects/remote/TxBuilder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/remote/RemoteObj.h"
#include <utility>

namespace fq::jq::remoteobject {

namespace {
// Puts a flag back, whatever the committer throws.
class Raised {
public:
    explicit Raised(bool* flag) : m_flag(flag), m_before(std::exchange(*flag, true)) {}
    ~Raised() { *m_flag = m_before; }

private:
    bool* m_flag;
    bool m_before;
};
}  // namespace

TxBuilder::TxBuilder(TxCommitter* committer, RemoteObj* localExecutor, uint32_t serverRef, uint32_t rDomain)
    : m_committer(committer), m_localExecutor(localExecutor), m_serverRef(serverRef), m_rDomain(rDomain)
{
}

MgErr TxBuilder::BeginTransaction(bool forceEnd, uint32_t txID, bool lockUI)
{
    if (!m_committer)
        return kNoErr;
    if (forceEnd && m_open) {
        DBG_REPORT(kDWarnInternal, "Begin new transaction and force end previous one is never tested and may not work as expected");
        Flush();
    }
    if (m_depth == 0 && HasMethods()) {
        DBG_REPORT(kDWarnInternal, "Previous Transaction not completed yet!");
        Flush();
    }
    MgErr err = kNoErr;
    if (!m_open)
        err = CodeOf([&] { return m_open = new RTransaction(m_rDomain, txID, m_serverRef, lockUI), kNoErr; });
    else if (m_depth == 0)
        err = m_open->Reset(m_rDomain, m_serverRef, txID, lockUI);
    if (!err)
        m_depth++;
    return err;
}

void TxBuilder::ExecuteLocally(const AsyncMethod& method)
{
    if (!m_localExecutor)
        return;
    const Raised committing(&m_committing);
    method.Execute(m_localExecutor);
}

MgErr TxBuilder::BeginTransaction(const AsyncMethod& method, bool forceEnd, uint32_t txID, bool lockUI)
{
    ExecuteLocally(method);
    if (!m_committer)
        return kNoErr;
    if (m_depth > 0 && !forceEnd) {
        m_depth++;
        if (lockUI && m_open)
            m_open->SetLockUI(1);
    } else if (const MgErr err = BeginTransaction(forceEnd, txID, lockUI)) {
        return err;
    }
    const MgErr err = CodeOf([&] {
        if (!m_open)
            return kMemErr;
        m_open->Add(CountedPtr<RMethod>(method.Clone()));
        return kNoErr;
    });
    if (err)
        m_depth--;  // nobody ends a begin that failed
    return err;
}

MgErr TxBuilder::EndTransaction()
{
    if (m_committer && m_depth > 0 && --m_depth == 0)
        Flush();
    return kNoErr;
}

void TxBuilder::SetServerRef(uint32_t serverRef)
{
    if (serverRef == m_serverRef)
        return;
    if (m_serverRef && serverRef)
        DBG_REPORT(kDWarnInternal, "Changing the m_ServerRef from " << m_serverRef << " serverRef " << serverRef);
    if (HasMethods()) {
        DBG_REPORT(kDWarnInternal, "Should not change the serverRef when transaction has pending methods");
        Flush();
    }
    m_open = nullptr;
    m_serverRef = serverRef;
}

void TxBuilder::Flush()
{
    if (!m_committer)
        return;
    if (HasMethods())
        m_queue.push_back(m_open);
    m_open = nullptr;
    if (m_committing)
        DBG_REPORT(kDPrintf, "Creating new transaction while commiting previous one. It will be queued");
    else
        CommitQueue();
}

void TxBuilder::CommitQueue()
{
    const Raised committing(&m_committing);
    while (!m_queue.empty() && m_committer) {
        const CountedPtr<RTransaction> first = std::move(m_queue.front());
        m_queue.pop_front();
        m_committer->CommitTransaction(*first);
    }
    m_queue.clear();
}

}  // namespace fq::jq::remoteobject
