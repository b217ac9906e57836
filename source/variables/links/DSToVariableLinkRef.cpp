#include "variables/links/DSToVariableLinkRef.h"
#include "exec/dataspace/DataSpace.h"
#include "units/graph/DSLinkObj.h"
#include "variables/links/VariablePath.h"

using fq::variable::SmartPtr;
using fq::variable::VariableInstance;
using fq::variable::VariableRunTimeRecord;

// -- Slots

void DSToVariableLinkRefBase::Write(DataSpace* dataSpace, int32_t offset, OrNull<VariableRunTimeRecord*> record, OrNull<const LinkObj*> refee)
{
    if (MayWrite(dataSpace, offset, sizeof record, refee))
        *DSDatum<VariableRunTimeRecord*>(dataSpace->Header(), offset) = record;
}

MgErr DSToVariableLinkRefBase::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    Write(dataSpace, offset, m_record.get(), refee);
    return kNoErr;
}

MgErr DSToVariableLinkRefBase::UnPatchOffset(DataSpace* dataSpace, int32_t offset)
{
    Write(dataSpace, offset, nullptr, nullptr);
    return kNoErr;
}

// -- The variable

DSToVariableLinkRefBase::DSToVariableLinkRefBase(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets, bool relative)
    : LinkRefKindTo(refee, refer, offsets), m_relative(relative)
{
    for (const int32_t offset : offsets)
        Write(refer->GetDS(), offset, nullptr, nullptr);  // clears the slot: what was saved there means nothing now
}

int32_t DSToVariableLinkRefBase::InsertOffset(int32_t offset)
{
    Write(m_refer->GetDS(), offset, nullptr, nullptr);  // clears the slot, in case the variable is never loaded
    return LinkRefKindTo::InsertOffset(offset);
}

// True if the variable belongs to the unit. The unit may have been renamed since it was saved: then the variable has the unit's new name,
// but this reference still has the saved one.
static bool IsOwnVariable(const LinkIdentity& variable, const LinkIdentity& saved, const LinkIdentity& unit)
{
    const QualifiedName &name = variable.GetName(), &savedName = saved.GetName();
    const int32_t unitParts = unit.GetName().GetNumParts();
    if (variable.GetContext() != saved.GetContext() || name.GetNumParts() != unitParts + 2 || !name.EqualsPrefix(unit.GetName(), unitParts))
        return false;
    const auto lastTwo = [](const QualifiedName& whole) {
        QualifiedName parts(whole.GetPart(whole.GetNumParts() - 2));
        OrThrow(parts.InsertPart(whole.GetLastPart(), 1));
        return parts;
    };
    return savedName.GetNumParts() >= 2 && lastTwo(name).Equals(lastTwo(savedName));
}

int32_t DSToVariableLinkRefBase::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    const int32_t match = LinkRefKindTo::LinkObjMatch(object, load);
    const bool isVariable = object->InheritsFrom(GetRefeeType());
    const bool mayBeOwn = match != kFullMatch && m_relative && isVariable && static_cast<VariableRunTimeInfoLinkObj*>(object)->IsRelative();
    return mayBeOwn && IsOwnVariable(object->Identity(), Identity(), m_refer->Identity()) ? int32_t(kFullMatch) : match;
}

MgErr DSToVariableLinkRefBase::PatchCore(OrNull<LinkObj*> newRefee)
{
    const SmartPtr<VariableRunTimeRecord> before = m_record;
    if (newRefee && newRefee != m_refee) {
        const SmartPtr<VariableInstance>& instance = static_cast<VariableRunTimeInfoLinkObj*>(newRefee)->GetInstance();
        m_record = new VariableRunTimeRecord(instance, BuildVariablePath(newRefee->Identity(), m_relative));
    }
    const MgErr err = LinkRefKindTo::PatchCore(newRefee);
    if (err)
        m_record = before;
    else if (!newRefee)
        m_record = nullptr;  // nodes that still run have a reference to the record
    return err;
}

void DSToVariableLinkRefBase::TakeInstance(const SmartPtr<VariableInstance>& instance)
{
    if (m_record && m_record->GetInstance() == instance)
        return;
    m_record = nullptr;
    if (instance)
        (void)CodeOf([&] { m_record = new VariableRunTimeRecord(instance, BuildVariablePath(Identity(), m_relative)); });
    (void)RepatchOffsets(m_refer->GetDS());
    for (DataSpace* const parallel : *m_refer->GetMultiPubs())
        (void)RepatchOffsets(parallel);
}

void DSToVariableLinkRefBase::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    LinkRefKindTo::UpdateNameCore(newIdentity, action);
    if (m_record)
        m_record->SetName(BuildVariablePath(newIdentity, m_relative));
}
