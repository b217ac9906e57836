/*
 * Carries out opening, reading and writing through m_connection, and answers questions about type
 * and rights by browsing, which needs no open connection. A synchronous open has two steps:
 * syncOpen or reopen records the awaited rights in pendingOpen() and gives the caller an
 * occurrence to wait for, then finishSyncOpen moves those rights to the open state. asyncOpen
 * skips the wait and marks the variable as opened at once. A failed connect or finish closes
 * everything again.
 */
#include "types/kinds/numbers/TDVoid.h"
#include "variables/pubsub/BrowseCache.h"
#include "variables/pubsub/KavloBrowser.h"
#include "variables/pubsub/WSQObjects.h"
#include <algorithm>

namespace fq::variable::dynamic {

static constexpr int32_t kOpenTimeout = 5000;

// -- Opening

void WSQVariable::Connect(uint32_t access, bool readTimestamps, JQStatus& status)
{
    if (status.failed())
        return;
    // Cleared before connecting, so that rights awaited from the former connection can't be taken
    // for rights of the new one, even if this open fails.
    pendingOpen() = {};  // an open that waits for the former connection ends here
    // The connection gets at least 1: a buffer size of 0 is passed as 1, and 5 stays 5.
    m_connection.open(Address().kavloURLStr(false), access, readTimestamps, std::max(m_bufferSize, 1u), status);
    if (status.failed())
        close(status);
}

void WSQVariable::syncOpen(uint32_t access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status)
{
    Connect(access, readTimestamps, status);
    if (status.failed())
        return;
    // Must follow Connect, which clears the pending open. The last value marks an open from
    // scratch, as opposed to added rights.
    pendingOpen() = {access & kAllAccessMask, type, readTimestamps, true};
    *occurrence = m_connection.getOccurrence(access);
}

void WSQVariable::open(uint32_t access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                       JQStatus& status)
{
    if (status.failed())
        return;
    *timeoutMs = kOpenTimeout;
    syncOpen(access, type, readTimestamps, occurrence, status);
}

void WSQVariable::asyncOpen(uint32_t access, const TDR& type, bool readTimestamps, JQStatus& status)
{
    Connect(access, readTimestamps, status);
    markOpened(access, type, readTimestamps, status);
}

// Finishes the open that was begun last. It also counts for callers that began an earlier one.
void WSQVariable::finishSyncOpen(uint32_t access, const TDR& type, bool readTimestamps, JQStatus& status)
{
    if (status.failed())
        return;
    PendingOpen& pending = pendingOpen();
    // Suppose read and write are pending from syncOpen. Finishing read takes the copy with isAnew
    // set and calls markOpened; write stays pending with isAnew cleared, so finishing it later
    // adds to the open variable through reopen.
    const uint32_t finished = access & pending.access;
    // This has to be a copy, because the next lines change the pending open that it is taken from.
    const PendingOpen begun = finished ? pending : PendingOpen{0, type, readTimestamps};
    pending.access &= ~finished;
    pending.isAnew &= !finished;
    uint8_t isConnected = 0;
    const int32_t code = m_connection.finishSyncOpen(&isConnected);
    // The connection can report no error and still not be connected; that counts as kNotOpenErr.
    if (code || !isConnected) {
        status.merge(code ? code : int32_t(kNotOpenErr), true);
        close(status);
    } else if (isOpen(status) && !begun.isAnew) {
        ObjectBase::reopen(finished, begun.readTimestamps, status);
    } else {
        markOpened(finished, begun.type, begun.readTimestamps, status);
    }
}

bool WSQVariable::isSyncOpenInProgress(uint32_t access, uint32_t* occurrence, JQStatus& status) const
{
    if (status.failed())
        return false;
    // Only the rights asked about count: with just write pending, a question about read gives
    // false and occurrence 0.
    const uint32_t pending = pendingOpen().access & access;
    *occurrence = pending ? m_connection.getOccurrence(pending) : 0;
    return pending;
}

// Extends the rights of an open variable. The caller only has to wait if a right is new.
void WSQVariable::reopen(uint32_t access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status)
{
    if (status.failed())
        return;
    status.merge(m_connection.reopen(access & kAllAccessMask), true);
    if (!status.failed() && readTimestamps && !isReadingTimestamps(status))
        status.merge(m_connection.enableTimestamps(), true);
    // A variable open for reading that is reopened for reading and writing has only write added.
    // With nothing new, the base class finishes the job without a wait.
    const uint32_t added = access & kAllAccessMask & ~getAccess(status);
    if (status.failed() || !added)
        return WSQObject::reopen(access, readTimestamps, occurrence, timeoutMs, status);
    // Leaves isAnew out, so that finishSyncOpen adds these rights to the existing ones; the type
    // stays that of the open variable.
    pendingOpen() = {added, getDataTDR(status), readTimestamps};
    *timeoutMs = kOpenTimeout;
    *occurrence = m_connection.getOccurrence(added);
}

void WSQVariable::close(JQStatus& status)
{
    // The connection is closed even if the status has already failed, which Connect and
    // finishSyncOpen rely on when they clean up.
    ObjectBase::close(status);
    (void)m_connection.close();
}

// -- Values

void WSQVariable::read(void* data, OrNull<ATime128*> time, JQStatus& status) { m_connection.read(getDataTDR(status), data, time,
    nullptr, status); }
void WSQVariable::write(const void* data, JQStatus& status) { m_connection.write(getDataTDR(status), data, status); }

void WSQVariable::blockingRead(void* data, OrNull<ATime128*> time, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status)
{
    *timedOut = 1;  // set to 0 if there is a value
    m_connection.read(getDataTDR(status), data, time, timedOut, status);
    // An error is not a timeout, so the flag stays 1 only if the wait ended without either a value
    // or an error.
    if (status.failed())
        *timedOut = 0;
    *occurrence = m_connection.getOccurrence(kReadAccess);
}

// -- What browsing tells

uint32_t WSQVariable::getAllowedAccess(JQStatus& status) const
{
    uint32_t access = 0;
    (void)getBrowseAttributes(Place(), nullptr, &access, nullptr, status);
    return access;
}

TDR WSQVariable::getActualTDR(JQStatus& status) const
{
    TDR type;
    (void)getBrowseAttributes(Place(), nullptr, nullptr, &type, status);
    // Callers get the void type instead of a null one when browsing yields no type.
    return type ? type : GetVoidTD();
}

bool WSQVariable::canHaveChildren(JQStatus& status) const
{
    uint32_t flags = 0;
    return getBrowseAttributes(Place(), &flags, nullptr, nullptr, status) && !(flags & KavloBrowseItem::kLeaf);
}

SmartPtr<IObject> WSQVariable::asNewWSQContainer(JQStatus& status) const
{
    return canHaveChildren(status) ? NewObject<WSQContainer>(url(status), status) : nullptr;
}

// -- What the connection tells

void WSQVariable::CheckIsOpen(JQStatus& status) const
{
    if (!isOpen(status))
        status.raise(kClosedErr);
}

void WSQVariable::setClientSideBufferSize(uint32_t count, JQStatus& status)
{
    if (status.failed())
        return;
    // Connect turns 0 into 1, so the connection could not tell a buffer of one from no buffer.
    if (count == 1)
        status.raise(kBufferOfOneErr);
    m_bufferSize = count;
}

uint32_t WSQVariable::getClientSideBufferSize(JQStatus& status) const
{
    CheckIsOpen(status);
    return status.failed() ? 0 : m_bufferSize;
}

uint32_t WSQVariable::getNumElementsInReadBuffer(JQStatus& status) const
{
    CheckIsOpen(status);
    if (!(getAccess(status) & kReadAccess))
        status.raise(kClosedForReadingErr);
    uint32_t waiting = 0;
    // Without a buffer the count is 0, and the connection isn't asked.
    if (!status.failed() && m_bufferSize)
        status.merge(m_connection.getNumElementsInReadBuffer(&waiting), true);
    return waiting;
}

bool WSQVariable::isConnected(JQStatus& status) const
{
    // While an open is pending the variable need not be marked as open yet, so the check would
    // wrongly raise kClosedErr.
    if (!pendingOpen().access)
        CheckIsOpen(status);
    uint8_t connected = 0;
    if (!status.failed())
        status.merge(m_connection.isConnected(&connected), true);
    return connected;
}

void WSQVariable::getQuality(OrNull<std::vector<ErrorIOClust>*> errors, JQStatus& status) const
{
    CheckIsOpen(status);
    if (!status.failed())
        status.merge(m_connection.getQuality(errors), true);
}

void WSQVariable::getRawQuality(uint64_t* quality, int32_t* code, JQStatus& status)
{
    CheckIsOpen(status);
    if (!status.failed())
        status.merge(m_connection.getRawQuality(quality, code), true);
}

}  // namespace fq::variable::dynamic
