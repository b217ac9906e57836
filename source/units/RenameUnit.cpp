#include "units/RenameUnit.h"
#include "components/IAppServerExec.h"
#include "components/IKQLinkerCallbacks.h"
#include "linker/LinkerImports.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/rename/StateBookkeeping.h"
#include "units/Gexon.h"

static IKQLinkerCallbacks& Units() { return Component<IKQLinkerCallbacks>::Get(); }

static LinkObj* DataSpaceLinkObj(const Gexon* unit)
{
    return unit->m_execution.dataBlock ? Units().GetLinkObj(unit->m_execution.dataBlock) : nullptr;
}

LinkIdentity MakeRenamedKQIdentity(Gexon* unit, const std::string& newName, OrNull<ConstPath> newPath)
{
    QualifiedName name;
    LinkObj* object = Units().GetLinkObj(unit);
    if (const LinkRef* library = object ? FindFirstRefOfType(object->GetRefs(), nullptr) : nullptr)
        name = library->Identity().GetName();
    OrThrow(name.InsertPart(newName, name.GetNumParts()));
    return LinkIdentity(name, unit->GetContext(), newPath);
}

void ChangeKQNameWrapper(uint32_t unitRef, const std::string& newName, OrNull<ConstPath> newPath)
{
    if (Gexon* unit = Component<IAppServerExec>::Get().TargetKQ(unitRef))
        ChangeKQNameByName(unit, newName, newPath, false, 0);
}

void ChangeKQNameByName(Gexon* unit, const std::string& newName, OrNull<ConstPath> newPath, bool onlyFlagged, int32_t unused)
{
    ChangeKQName(unit, MakeRenamedKQIdentity(unit, newName, newPath), onlyFlagged, unused);
}

static void RenameLinkObjs(Gexon* unit, OrNull<LinkObj*> object, const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    if (unit->m_persistFlags2 & kKQRemotePanel || unit->m_flags3 & kKQRemoteDebugged)
        return;
    if (object)
        (void)object->UpdateName(newIdentity, action);  // errors are reported, and the unit has its new name all the same
    if (unit->IsClone() || !unit->m_execution.dataBlock)
        return;
    if (LinkObj* dataSpace = DataSpaceLinkObj(unit))
        (void)dataSpace->UpdateName(newIdentity, action);
    else
        DBG_REPORT(kDWarn, "Null linkobj for kq:" << unit->m_identity);
}

static void TellClonesOfCallees(OrNull<LinkObj*> caller, QuadChar kind, const LinkIdentity& oldIdentity, const LinkIdentity& newIdentity)
{
    if (!caller)
        return;
    for (const LinkRefWatcher& ref : WatchRefs(caller->GetRefs(), kind))
        if (LinkObj* refee = ref.Get() ? ref.Get()->GetRefee() : nullptr)
            if (Gexon* callee = Units().GetKQForLinkObj(refee))
                Component<IJQClone>::Get().CallerNameHasChanged(callee, oldIdentity, newIdentity);
}

// Tells the library that the unit's access scope may have changed. The name decides whether the unit is inside its
// library, and so which units may call it and which it may call.
static void TellOfOtherPlaceInLibrary(OrNull<LinkObj*> object)
{
    if (LinkRef* const toLibrary = object ? FindFirstRefOfType(object->GetRefs(), nullptr) : nullptr)
        (void)toLibrary->RefeeAccessScopeChanged();
}

void ChangeKQName(Gexon* unit, const LinkIdentity& newIdentity, Bool32 onlyFlagged, int32_t)
{
    const LinkIdentity oldIdentity = unit->m_identity;
    if (oldIdentity.CompareFull(newIdentity) == 0)
        return;
    LinkObj* object = Units().GetLinkObj(unit);
    AutoCloseOperation closeScope;
    unit->m_flags6 |= kKQRenamed;
    if (newIdentity.CompareLastPart(object ? object->Identity() : oldIdentity) != 0)
        unit->m_flags3 |= kKQLastPartChanged;
    {
        StateBookkeeping bookkeeping("ChangeKQName", object, true);
        RenameLinkObjs(unit, object, newIdentity, onlyFlagged ? LinkObj::kRefsFollowFlagged : LinkObj::kRefsFollow);
        unit->m_identity = newIdentity;
        bookkeeping.Finish();
    }
    if (unit->IsClone() || oldIdentity.CompareIgnoringPath(newIdentity) == 0)
        return;
    TellOfOtherPlaceInLibrary(object);
    if (unit->IsReentrant())
        Component<IJQClone>::Get().RenameClones(unit, onlyFlagged);
    TellClonesOfCallees(object, kAnyKQRef, oldIdentity, newIdentity);
    TellClonesOfCallees(DataSpaceLinkObj(unit), kDataSpaceRef, oldIdentity, newIdentity);
}

static bool Follow(OrNull<LinkObj*> object, const LinkIdentity& identity)
{
    if (!object || object->Identity().CompareFull(identity) == 0)
        return false;
    (void)object->UpdateName(identity, LinkObj::kRefsFollowFlagged);  // errors are reported, and the unit has its new name all the same
    return true;
}

void SyncKQLinkObjNames(Gexon* unit)
{
    LinkObj* const object = Units().GetLinkObj(unit);
    if (Follow(object, unit->m_identity) && IsInUse(unit->m_execution.GetKQExecState()))
        DBG_REPORT(kDWarn, "Doing RENAME while kqActiveRunningReserved is BAD");
    if (object)
        (void)object->TellRefersIChanged();  // each unit that refers to it marks itself
    Follow(DataSpaceLinkObj(unit), unit->m_identity);
}
