/*
 * Brackets an operation that may change good and bad states. The constructor starts the
 * recalculation and remembers whether the object was bad; Finish determines the bad subobjects and
 * then completes it. Errors are reported, not returned. No destructor calls Finish, so the caller
 * must.
 */
#include "linker/rename/StateBookkeeping.h"
#include "linker/graph/LinkObj.h"

StateBookkeeping::StateBookkeeping(const char* operationToKeep, OrNull<LinkObj*> object, bool defer)
    : m_operation(operationToKeep), m_manager(defer), m_object(object && !object->HasFlags(kObjRecalcPending) ? object : nullptr)
{
    const MgErr err = m_object ? m_object->StartLinkObjErrRecalculation(&m_manager, &m_wasBad) : kNoErr;
    if (err)
        DBG_REPORT(kDWarn, "error in " << m_operation << " clearing errors. err=" << err);
}

void StateBookkeeping::Finish()
{
    if (!m_object)
        return;
    MgErr err = m_object->RecalculateSetOfBadSubObjs();
    if (!err)
        err = m_object->FinishLinkObjErrRecalculation(&m_manager, m_wasBad);
    if (err)
        DBG_REPORT(kDWarn, "error in " << m_operation << " when finishing error propagation. localErr=" << err);
}
