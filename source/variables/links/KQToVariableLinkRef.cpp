#include "variables/links/KQToVariableLinkRef.h"
#include "components/IKQLinkerCallbacks.h"
#include "core/DebugStream.h"
#include "core/IUnknown.h"
#include "core/JQExcept.h"
#include "linker/close/AutoCloseOperation.h"
#include "units/graph/BadRefs.h"
#include "variables/links/DSToVariableLinkRef.h"

const fq::hyx::Guid KQToVariableLinkRefBase::kKQRelativePersistIDGuid(GuidOf("5CB8BAE8-306F-43BA-887E-AB6689A98468"));

int32_t KQToVariableLinkRefBase::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    return object->InheritsFrom(VariableRunTimeInfoLinkObj::kType) ? LinkKind::LinkObjMatch(object, load) : int32_t(kNoMatch);
}

MgErr KQToVariableLinkRefBase::LoadRefeeInternal(LoadState* load)
{
    const LinkIdentity variable = Identity();  // copied, because this reference may be deleted when it is bound
    VariableLinkerInfo info(m_info);
    if (info.persistentId == kKQRelativePersistIDGuid || m_refer->Identity().IsInPackedLibrary())
        info.persistentId = fq::hyx::Guid();
    MgErr err = kNoErr;
    if (LinkObj* const object = VariableRunTimeInfoLinkObj::Load(&err, variable, m_relative, info, TypedefSaveInfos(m_typedefs), load)) {
        if (object->GetRefdBy().Count())
            return err;
        // No reference was bound to the variable, so nothing else would remove it.
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        (void)object->RemoveRecurse();
        return err ? err : kMemErr;
    }
    DBG_REPORT(kDPrintf, "VariableLinkRefImpl::LoadRefeeInternal: could not load VRTILO; err=" << DbgFmtHex(err));
    return kNotFoundErr;
}

MgErr KQToVariableLinkRefBase::PatchCore(OrNull<LinkObj*> newRefee)
{
    const MgErr err = LinkKind::PatchCore(newRefee);
    return err || !newRefee ? err : RefeeChanged();
}

// Takes over the variable's present data, but keeps what the unit's code was compiled for.
void KQToVariableLinkRefBase::TakeOver(const VariableLinkerInfo& now)
{
    const bool isMarked = m_info.persistentId == kKQRelativePersistIDGuid;
    m_info.UpdateFrom(now, m_relative, true, m_refer->Identity().IsInPackedLibrary() && Identity().IsInPackedLibrary());
    if (isMarked)
        m_info.persistentId = kKQRelativePersistIDGuid;
    SetGuid(m_info.itemGuid);
}

// Gives the unit's nodes the data that their code was compiled for, even if the variable has other data now: the nodes are made only once.
void KQToVariableLinkRefBase::GiveNodesTheirData() const
{
    const Gexon* const unit = GetReferKQ();
    LinkObj* const dataSpace = unit ? Component<IKQLinkerCallbacks>::Get().GetLinkObj(unit->m_execution.dataBlock) : nullptr;
    if (!dataSpace)
        return;
    fq::variable::SmartPtr<fq::variable::VariableInstance> instance;
    (void)CodeOf([&] { instance = static_cast<VariableRunTimeInfoLinkObj*>(m_refee)->InstanceFor(m_info); });
    for (LinkRefIterator refs(dataSpace->GetRefs(), DSToVariableLinkRefBase::kType); refs.More(); refs.Next())
        if (refs.Current()->GetRefee() == m_refee)
            static_cast<DSToVariableLinkRefBase*>(refs.Current())->TakeInstance(instance);
}

MgErr KQToVariableLinkRefBase::RefeeChanged()
{
    if (!m_refee)
        return kNoErr;
    const VariableLinkerInfo& now = static_cast<VariableRunTimeInfoLinkObj*>(m_refee)->GetInfo();
    const bool fitted = std::exchange(m_fits, m_info.HasSameData(now));
    if (m_fits) {
        TakeOver(now);
        m_typedefs = {};
    } else {
        GiveNodesTheirData();
    }
    if (m_fits != fitted) {
        DBG_REPORT(kDPrintf, Identity() << (m_fits ? " fits again " : " has other data than ") << m_refer->Identity() << (m_fits ? "" : " was compiled for"));
        if (Gexon* const unit = GetReferKQ())
            m_fits ? RecheckKQBaseRefs(unit, false) : MarkKQLinkChanged(unit);
    }
    return LinkKind::RefeeChanged();
}

// -- Removing the unit's reference. It may have been the only one that fitted the variable.

void KQToVariableLinkRefBase::ServeThoseWhoAreLeft(LinkObj* variable)
{
    const KQToVariableLinkRefBase* first = nullptr;
    for (LinkRefIterator users(variable->GetRefdBy(), kType); users.More(); users.Next()) {
        const auto* const user = static_cast<const KQToVariableLinkRefBase*>(users.Current());
        if (user->m_refer->HasFlags(kObjBeingRemoved))
            continue;
        if (user->m_fits)
            return;
        first = first ? first : user;
    }
    if (!first || variable->HasFlags(kObjBeingRemoved))
        return;
    const VariableLinkerInfo info(first->m_info);
    const TypedefSaveInfos typedefs(first->m_typedefs);
    if (const MgErr err = static_cast<VariableRunTimeInfoLinkObj*>(variable)->MakeAnew(info, typedefs))
        DBG_REPORT(kDWarn, variable->Identity() << " still has the configuration from a unit that was closed: err=" << err);
}

MgErr KQToVariableLinkRefBase::RemoveRecurse()
{
    const LinkObjWatcher variable(m_refee);
    const MgErr err = LinkKind::RemoveRecurse();  // deletes this
    if (variable.Get())
        ServeThoseWhoAreLeft(variable.Get());
    return err;
}

MgErr KQToVariableLinkRefBase::RemoveNoRecurse()
{
    const LinkObjWatcher variable(m_refee);
    const MgErr err = LinkKind::RemoveNoRecurse();
    if (variable.Get())
        ServeThoseWhoAreLeft(variable.Get());
    return err;
}
