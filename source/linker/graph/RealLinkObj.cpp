#include "linker/graph/RealLinkObj.h"
#include "linker/close/CloseOperation.h"

LinkObj::ContainingLibraryResult LooseLinkObj::CheckContainingLibrary(LinkObj::ContainingLibraryType, OrNull<JQLibrary**> library,
                                                                      OrNull<const LinkIdentity**> identity)
{
    if (library)
        *library = nullptr;
    if (identity)
        *identity = nullptr;
    return kInNoLibrary;
}

// -- The aliases of a real object

MgErr RealLinkObj::CheckAlias(AliasLinkObj* alias, const char* verb, const char* preposition)
{
    if (!alias)
        DBG_REPORT(kDWarn, "Trying to " << verb << " NULL AliasLinkObj " << preposition << " RealLinkObj " << Identity() << "'s alias list.");
    else if (alias->GetRealLinkObj() != this)
        DBG_REPORT(kDWarn, "Alias " << alias->Identity() << " doesn't claim " << Identity() << " as RealLinkObj.");
    else
        return kNoErr;
    return kArgErr;
}

MgErr RealLinkObj::InsertAlias(AliasLinkObj* alias)
{
    const MgErr err = CheckAlias(alias, "insert", "into");
    return err ? err : CodeOf([&] { m_aliases.insert(alias); });
}

MgErr RealLinkObj::RemoveAlias(AliasLinkObj* alias)
{
    const MgErr err = CheckAlias(alias, "remove", "from");
    if (!err)
        m_aliases.erase(alias);
    return err;
}

// -- Calls that also reach the aliases

bool RealLinkObj::CanBePurged_Recurse()
{
    if (!LinkObj::CanBePurged_Recurse())
        return false;
    for (AliasLinkObj* alias : GetAliasLinkObjSet())
        if (!alias->CanBePurged_Recurse())
            return false;
    return true;
}

int32_t RealLinkObj::BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone)
{
    if (LinkObj::BroadcastNeedsRemoveMark(contexts, markOrNone))
        return 1;
    for (AliasLinkObj* alias : GetAliasLinkObjSet())
        alias->BroadcastNeedsRemoveMark(contexts, markOrNone);
    return 0;
}

int32_t RealLinkObj::BroadcastNeedsRemoveTestClear()
{
    if (LinkObj::BroadcastNeedsRemoveTestClear())
        return 1;
    for (AliasLinkObj* alias : GetAliasLinkObjSet())
        alias->BroadcastNeedsRemoveTestClear();
    return 0;
}

int32_t RealLinkObj::BroadcastNeedsRemoveClear()
{
    if (LinkObj::BroadcastNeedsRemoveClear())
        return 1;
    for (AliasLinkObj* alias : GetAliasLinkObjSet())
        alias->BroadcastNeedsRemoveClear();
    return 0;
}

MgErr RealLinkObj::EnqueueRefees(LinkObjQueue* queue)
{
    MgErr err = LinkObj::EnqueueRefees(queue);
    for (auto alias = GetAliasLinkObjSet().begin(); !err && alias != GetAliasLinkObjSet().end(); ++alias)
        err = (*alias)->EnqueueRefees(queue);
    return err;
}

uint32_t RealLinkObj::MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited)
{
    uint32_t count = LinkObj::MarkAppRefers_(mark, visited);
    for (AliasLinkObj* alias : GetAliasLinkObjSet())
        count += MarkAppRefers(alias, mark, visited);
    return count;
}

MgErr RealLinkObj::UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action)
{
    MgErr err = LinkObj::UpdateNameSelfHead(newIdentity, action);
    for (auto alias = GetAliasLinkObjSet().begin(); !err && alias != GetAliasLinkObjSet().end(); ++alias)
        err = (*alias)->RealLinkObjNameChanging(newIdentity, action);
    return err;
}

// Prepares the object and its aliases for a new name. If one of them changes something, all are asked again.
bool RealLinkObj::UpdateNamePreflight_MainLoop(LoadState* load)
{
    bool changed = LinkObj::UpdateNamePreflight_MainLoop(load);
    for (bool again = true; again;) {
        again = false;
        for (AliasLinkObj* alias : GetAliasLinkObjSet()) {
            if (!alias->AliasRequiresUpdateNamePreflightParticipation())
                continue;
            const bool selfChanged = LinkObj::UpdateNamePreflight_MainLoop(load);
            if (selfChanged || alias->UpdateNamePreflightOne(load)) {
                again = changed = true;
                break;
            }
        }
    }
    return changed;
}

template <class Iterator> static MgErr TellAliases(Iterator alias, Iterator end, LinkObj* subObj, LinkObjBadEnum state)
{
    MgErr err = kNoErr;
    for (; !err && alias != end; ++alias)
        err = (*alias)->GetRealLinkObjForErrReport() == *alias ? (*alias)->HandleSubObjStateChange(subObj, state)
                                                               : (*alias)->TellRefersThatSubObjStateChanged(subObj, state);
    return err;
}

// Tells the aliases: good news in the reverse order of bad news.
MgErr RealLinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const std::set<AliasLinkObj*>& aliases = GetAliasLinkObjSet();
    return state == kLinkObjBad ? TellAliases(aliases.begin(), aliases.end(), subObj, state)
                                : TellAliases(aliases.rbegin(), aliases.rend(), subObj, state);
}

MgErr RealLinkObj::AllowAliasesToExtendNeedToRedoSet(WhichBadObjs which, LinkObjSet* needToRedo)
{
    for (AliasLinkObj* alias : GetAliasLinkObjSet())
        if (alias->GetRealLinkObjForErrReport() != alias)
            if (MgErr err = alias->AddRefeesSubObjsToNeedToRedoSet(which, needToRedo))
                return err;
    return kNoErr;
}

// -- Savable objects

int32_t SavableLinkObj::LeakProofAdd() { return LeakProofer::GLeakProofer().Add(this); }
int32_t SavableLinkObj::LeakProofRemove() { return LeakProofer::GLeakProofer().Remove(this); }

MgErr SavableLinkObj::UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action)
{
    if (!std::exchange(m_wasRenamed, true))
        m_preRenameIdentity = Identity();
    return RealLinkObj::UpdateNameSelfHead(newIdentity, action);
}

// -- Aliases: their real object answers for them.

static LinkObj* RealOf(const AliasLinkObj* alias) { return const_cast<AliasLinkObj*>(alias)->GetRealLinkObj(); }

bool AliasLinkObj::IsMyIdentity(const LinkIdentity& identity, Bool32 anyContext) const
{
    return RealOf(this) && RealOf(this)->IsMyIdentity(identity, anyContext);
}

LinkObj::ContainingLibraryResult AliasLinkObj::CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                                      OrNull<const LinkIdentity**> identity)
{
    if (LinkObj* real = GetRealLinkObj())
        return real->CheckContainingLibrary(type, library, identity);
    if (library)
        *library = nullptr;
    if (identity)
        *identity = nullptr;
    return kNoLibraryAnswer;
}

int32_t AliasLinkObj::AllLinkRefsUnflattened()
{
    LinkObj* real = GetRealLinkObj();
    return real ? real->AllLinkRefsUnflattened() : LinkObj::AllLinkRefsUnflattened();
}

bool AliasLinkObj::Purge(Bool32 direct, int32_t unused)
{
    LinkObj* real = GetRealLinkObj();
    if (!real)
        return LinkObj::Purge(direct, unused);
    if (!HasFlags(kObjMarkedForPurge))
        return real->Purge(direct, unused);
    ClearFlags(kObjMarkedForPurge);
    return real->MarkAndPurge(direct, unused);
}

int32_t AliasLinkObj::BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone)
{
    if (LinkObj::BroadcastNeedsRemoveMark(contexts, markOrNone))
        return 1;
    if (LinkObj* real = GetRealLinkObj())
        real->BroadcastNeedsRemoveMark(contexts, markOrNone);
    return 0;
}

int32_t AliasLinkObj::BroadcastNeedsRemoveTestClear()
{
    if (LinkObj::BroadcastNeedsRemoveTestClear())
        return 1;
    if (LinkObj* real = GetRealLinkObj())
        real->BroadcastNeedsRemoveTestClear();
    return 0;
}

int32_t AliasLinkObj::BroadcastNeedsRemoveClear()
{
    if (LinkObj::BroadcastNeedsRemoveClear())
        return 1;
    if (LinkObj* real = GetRealLinkObj())
        real->BroadcastNeedsRemoveClear();
    return 0;
}

uint32_t AliasLinkObj::MarkApp_(LinkObjFlags mark, LinkObjFlags visited)
{
    const uint32_t count = LinkObj::MarkApp_(mark, visited);
    return count + (GetRealLinkObj() ? GetRealLinkObj()->MarkApp(mark, visited) : 0);
}

MgErr AliasLinkObj::TellRefersIChanged()
{
    const MgErr err = LinkObj::TellRefersIChanged();
    if (auto* real = err ? nullptr : dynamic_cast<RealLinkObj*>(GetRealLinkObj()))
        real->AliasChanged(this);
    return err;
}

// -- Aliases of units

bool KQAliasLinkObj::CanBeRemovedAlone()
{
    return LinkObj::CanBeRemovedAlone() && GetRealLinkObj() != CloseOperation::GCloseOp().PrincipalObject();
}

MgErr KQAliasLinkObj::RemoveRecurse()
{
    if (HasFlags(kObjBeingRemoved))
        return LinkObj::RemoveNoRecurse();
    AutoCloseOperation scope;
    if (scope.Started())
        CloseOperation::GCloseOp().SetPrincipalObject(GetRealLinkObj());
    return LinkObj::RemoveRecurse();
}
