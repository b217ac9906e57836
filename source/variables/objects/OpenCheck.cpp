#include "variables/objects/OpenCheck.h"
#include "core/times/Clock.h"
#include "types/core/TypeAt.h"
#include "types/kinds/containers/TDArray.h"
#include "variables/objects/ObjectBase.h"
#include <algorithm>

namespace fq::variable::dynamic {

namespace {

class OpenCheck {
public:
    OpenCheck(IObject& object, OrNull<ObjectUse*> use, const AccessRequest& request, uint32_t* occurrence, int32_t* timeout, JQStatus& status)
        : m_object(object), m_use(use), m_request(request), m_occurrence(occurrence), m_timeout(timeout), m_status(status)
    {
    }
    void CheckExplicitOpenAccess();
    bool ImplicitOpenOrReopen();

private:
    bool ImplicitOpen();
    bool Reopen();
    bool WaitsForPendingOpen();
    void NotePendingOpen();
    void CheckWireType();
    bool HasLayoutOfWire();
    bool FitsElements(const TDRArrayBase& wire, const TDR& data) const;
    void RaiseTypeMismatch() { RaiseByKind(kWireTypeErr, kStreamTypeErr); }
    void RaiseByKind(int32_t ofVariables, int32_t ofStreams)
    {
        m_status.raise(m_object.omGenericType(m_status) == IObject::kVariableType ? ofVariables : ofStreams);
    }

    TDR WireType() const { return TypeAt(m_request.typeMap, m_request.typeIndex); }
    TDR TypeToOpen();
    bool IsStream() { return m_object.asVariable(m_status) && m_object.asVariable(m_status)->asNetworkStream(m_status); }
    bool LacksRights() { return m_request.access & ~m_object.getAccess(m_status); }
    bool LacksTimestamps() { return m_request.readTimestamps && !IsStream() && !m_object.isReadingTimestamps(m_status); }

    IObject& m_object;
    ObjectUse* const m_use;
    const AccessRequest& m_request;
    uint32_t* const m_occurrence;
    int32_t* const m_timeout;
    JQStatus& m_status;
    bool m_mustWait = false;
};

// -- Types

TDR OpenCheck::TypeToOpen()
{
    if (!m_request.typeMap)
        return m_object.getActualTDR(m_status);
    const TDRArrayBase array(WireType());
    if (!m_request.movesElements || !array)
        return WireType();
    return array.GetNumDims() > 1 ? TDRArray(int32_t(array.GetNumDims() - 1), array.GetEltTD()) : array.GetEltTD();
}

bool OpenCheck::FitsElements(const TDRArrayBase& wire, const TDR& data) const
{
    if (!wire)
        return false;
    const TDRArrayBase element(data);
    const uint32_t dimensions = element ? element.GetNumDims() : 0;
    return wire.GetNumDims() == dimensions + 1 && !wire.GetEltTD().CmpTD(element ? element.GetEltTD() : data, 0);
}

void OpenCheck::CheckWireType()
{
    if (m_status.failed() || !m_request.typeMap)
        return;
    const TDR& data = m_object.getDataTDR(m_status);
    if (m_request.movesElements ? !FitsElements(TDRArrayBase(WireType()), data) : WireType().CmpTD(data, 0) != 0)
        RaiseTypeMismatch();
}

// True if the program can use the object's data in place of its own type, for example a number of the same size. Data behind a handle must
// have the program's type, since its size depends on the type.
bool OpenCheck::HasLayoutOfWire()
{
    if (m_status.failed() || !m_request.typeMap)
        return true;
    const TDR wire = TypeToOpen();
    const TDR& data = m_object.getDataTDR(m_status);
    const uint32_t otherLayout = kDiffType | kDiffDims | kDiffFields | (data.DataShapeOne() ? kDiffConvert | kDiffSizes : 0);
    return wire.DataSize() == data.DataSize() && !(wire.CmpTD(data, 0) & otherLayout);
}

// -- Opens that end later. A program finishes an open that it began itself. One that a read or write began is finished here. Call with the
// object locked for opening.

bool OpenCheck::WaitsForPendingOpen()
{
    constexpr int32_t kShortWait = 10;
    const IObject::PendingOpen pending = m_object.pendingOpen();
    if (!m_object.isSyncOpenInProgress(pending.isImplicit ? pending.access : m_request.access, m_occurrence, m_status)) {
        *m_occurrence = 0;
        return false;
    }
    const uint32_t passed = MilliSecs() - pending.begun;
    const int32_t left = pending.isImplicit ? pending.timeout - int32_t(std::min(passed, uint32_t(pending.timeout))) : 0;
    IVariable* const variable = m_object.asVariable(m_status);
    const IWSQVariable* const remote = variable ? variable->asWSQVariable(m_status) : nullptr;
    const bool isDone = left <= 0 || (remote && remote->isConnected(m_status));
    if (!pending.isImplicit || !isDone) {
        *m_timeout = std::max(left, kShortWait);
        return m_mustWait = true;
    }
    *m_occurrence = 0;
    m_object.finishSyncOpen(pending.access, pending.type, pending.readTimestamps, m_status);
    return false;
}

void OpenCheck::NotePendingOpen()
{
    IObject::PendingOpen& pending = m_object.pendingOpen();
    pending.isImplicit = pending.access;
    pending.begun = MilliSecs();
    pending.timeout = std::max(*m_timeout, int32_t(0));
}

// -- Opening

// Checks type and rights of an object that a program has opened. Compiled code knows the type with which it opened the object, but another
// clump may have opened it again since.
void OpenCheck::CheckExplicitOpenAccess()
{
    if (!m_request.skipTypeCheck || !HasLayoutOfWire())
        CheckWireType();
    if (!m_status.failed() && LacksRights())
        RaiseByKind(kRightNotGrantedErr, kStreamRightErr);
}

// Opens the object if no other thread has done so. Returns true if it has opened the object, or begun to.
bool OpenCheck::ImplicitOpen()
{
    const ObjectOpenLock lock(&m_object, m_use);
    if (m_object.isOpen(m_status))  // another thread has opened it first
        return false;
    if (m_request.explicitOnly) {
        m_status.raise(kNotOpenErr);
        return false;
    }
    if (WaitsForPendingOpen() || m_status.failed() || m_object.isOpen(m_status))
        return false;
    if (m_object.isExplicitOpen(m_status)) {  // a program has just begun to open it with other rights
        RaiseByKind(kRightNotGrantedErr, kStreamRightErr);
        return false;
    }
    m_object.open(m_request.access, TypeToOpen(), m_request.readTimestamps, m_occurrence, m_timeout, m_status);
    m_object.setExplicitOpen(false, m_status);
    NotePendingOpen();
    return true;
}

// Gives the object the rights and time stamps that it lacks. Before it was locked, other threads may have opened it again, or closed it. An
// object that a program has opened itself gets no more rights.
bool OpenCheck::Reopen()
{
    const ObjectOpenLock lock(&m_object, m_use);
    if (!m_object.isOpen(m_status))
        m_status.raise(kNotOpenErr);
    if (m_object.isExplicitOpen(m_status)) {
        CheckExplicitOpenAccess();
        return false;
    }
    if (!m_status.failed() && (LacksRights() || LacksTimestamps()) && WaitsForPendingOpen())
        return true;
    CheckWireType();  // not earlier, because another clump may have begun that open, for another type
    if (m_status.failed() || (!LacksRights() && !LacksTimestamps()))
        return false;
    m_object.reopen(m_object.getAccess(m_status) | m_request.access, m_request.readTimestamps, m_occurrence, m_timeout, m_status);
    NotePendingOpen();
    return *m_occurrence;
}

bool OpenCheck::ImplicitOpenOrReopen()
{
    const bool hasOpened = !m_object.isOpen(m_status) && ImplicitOpen();
    if (m_status.failed())
        return false;
    if (m_mustWait || *m_occurrence)
        return true;
    if (!hasOpened)
        CheckWireType();
    if (m_status.failed() || (!LacksRights() && !LacksTimestamps()))
        return false;
    if (m_use)
        m_use->LeaveValue();  // asking the object's host can take seconds
    if (m_request.access & ~m_object.getAllowedAccess(m_status)) {
        RaiseByKind(kRightNotGrantedErr, kStreamRightErr);
        return false;
    }
    return Reopen();
}

}  // namespace

bool EnsureOpenForAccess(IObject& object, OrNull<ObjectUse*> use, const AccessRequest& request, OrNull<uint32_t*> occurrence,
                         OrNull<int32_t*> timeoutMs, JQStatus& status)
{
    uint32_t noOccurrence;
    int32_t noTimeout;
    occurrence = occurrence ? occurrence : &noOccurrence;
    timeoutMs = timeoutMs ? timeoutMs : &noTimeout;
    *occurrence = 0;  // some objects don't set these two
    *timeoutMs = 0;
    if (status.failed() || (!request.movesElements && object.isOpenFor(request.access, TypeAt(request.typeMap, request.typeIndex), request.readTimestamps)))
        return false;
    OpenCheck check(object, use, request, occurrence, timeoutMs, status);
    if (!object.isExplicitOpen(status))
        return check.ImplicitOpenOrReopen() && !status.failed();
    check.CheckExplicitOpenAccess();
    return false;
}

bool IsOpenForTimedAccess(ObjectUse& object, const AccessRequest& request, uint8_t* timedOut, uint8_t* mustWait, OrNull<uint32_t*> occurrence,
                          JQStatus& status)
{
    *mustWait = 0;
    if (!EnsureOpenForAccess(*object, &object, request, occurrence, nullptr, status))
        return !status.failed();
    *mustWait = *timedOut = 1;
    return false;
}

}  // namespace fq::variable::dynamic
