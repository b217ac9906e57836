#include "objects/OMClassMgr.h"
#include "files/resources/ResourceManager.h"
#include "objects/OMIds.h"
#include "objects/ObjManagers.h"
#include "text/strings/StringUtils.h"

OMClassMgr::~OMClassMgr()
{
    while (m_classes.Count())
        m_classes.RemoveAt(OMRefList<OMClass*>::kEnd);
}

MgErr OMClassMgr::LoadName(ManagerName index)
{
    constexpr int32_t kManagerNames = 33454;
    return CodeOf([&] {
        if (RGetIndStringToStdString(gRsrcFiles[0], &m_name, kManagerNames, index))
            StdPrintf(&m_name, "Unknown Manager (%d)", index);
    });
}

// Classes

OMClass* OMClassMgr::DAZuExists(const TDROMId& idOrNone, OrNull<const JQContext*>)
{
    if (!idOrNone)
        return nullptr;
    if (OMClass* known = m_index.Find(idOrNone))
        return known;
    const ThMutexHolder lock(GetOMClassesMutex());
    for (int32_t i = 0; i < m_classes.Count(); i++) {
        OMClass* const cls = m_classes.At(i);
        if (!cls->Equals(idOrNone))
            continue;
        m_index.Note(idOrNone, cls);
        return cls;
    }
    return nullptr;
}

OMClass* OMClassMgr::FindClass(const TDROMId& idOrNone, OrNull<const JQContext*> context, OrNull<Bool32*> created)
{
    if (created)
        *created = 0;
    if (OMClass* known = m_index.Find(idOrNone))
        return known;
    if (!idOrNone || !MayHaveClasses())
        return nullptr;
    if (OMClass* cls = DAZuExists(idOrNone, context))
        return cls;
    if (CreateCacheForId(idOrNone))
        return nullptr;
    if (created)
        *created = 1;
    return DAZuExists(idOrNone, context);
}

MgErr OMClassMgr::AddClass(OMClass* ownClass)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    return IdBelongsTo(ownClass->GetId()) ? m_classes.Append(ownClass) : kArgErr;
}

MgErr OMClassMgr::RemoveClass(OMClass* cls)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    m_index.Forget(cls);
    return m_classes.Remove(cls);
}

OMClass* OMClassMgr::ClassAt(int32_t index) const
{
    const ThMutexHolder lock(GetOMClassesMutex());
    return m_classes.At(index);
}

MgErr OMClassMgr::GetClassList(OMRefList<OMClass*>* classesInOut)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    for (int32_t i = 0; i < m_classes.Count(); i++)
        if (m_classes.At(i)->IsClassVisible())
            (void)classesInOut->Append(m_classes.At(i));  // without memory the list is shorter
    return kNoErr;
}

MgErr OMClassMgr::GetClassDataName(const TDROMId& id, std::string* name)
{
    if (!name)
        return kArgErr;
    const OMClass* const cls = ObjManagers::GetClass(id);
    return cls ? CopyStdString(name, cls->GetDataName()) : kNoOMClassErr;
}

// Parents

template <class Test> static bool HasParent(const OMClass& cls, Test test)
{
    const OMRefList<OMParent*>* const parents = cls.ParentList();
    for (int32_t i = 0; i < CountOf(parents); i++)
        if (parents->At(i)->parent && test(*parents->At(i)))
            return true;
    return false;
}

template <class Test> static bool HasAncestor(const OMClass& cls, const OMAncestorSearch& search, Test test)
{
    return search.Enters(cls) &&
           HasParent(cls, [&](const OMParent& link) { return test(*link.parent) || HasAncestor(*link.parent, search, test); });
}

// Tells whether `cls` descends from `from`. Most classes have a single parent, so the first parent is followed without recursion.
static bool Descends(OrNull<const OMClass*> cls, const OMClass* from, const OMAncestorSearch& search = {})
{
    while (cls) {
        const OMRefList<OMParent*>* const parents = cls->ParentList();
        const int32_t count = CountOf(parents);
        if (count > 1 && !search.Enters(*cls))
            return false;
        for (int32_t i = 1; i < count; i++)
            if (parents->At(i)->parent == from || Descends(parents->At(i)->parent, from, search))
                return true;
        cls = count ? parents->At(0)->parent : nullptr;
        if (cls == from)
            return cls;
    }
    return false;
}

bool OMIsAncestor(OrNull<const OMClass*> ancestor, OrNull<const OMClass*> cls)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    return ancestor && Descends(cls, ancestor);
}

bool OMClassMgr::IsParent(const TDROMId& ancestorOrNone, const TDROMId& id)
{
    const OMClass* const cls = ancestorOrNone ? FindClass(id) : nullptr;
    if (!cls)
        return false;
    const OMClass* wanted = m_index.Find(ancestorOrNone);
    if (!wanted)
        wanted = DAZuExists(ancestorOrNone, nullptr);
    const ThMutexHolder lock(GetOMClassesMutex());
    if (wanted)
        return Descends(cls, wanted);
    return HasAncestor(*cls, OMAncestorSearch(), [&](const OMClass& candidate) { return IsSameOMId(candidate.GetId(), ancestorOrNone); });
}

MgErr OMClassMgr::AddParentForClass(OMClass* cls, OMClass* parent, OMParentMark mark)
{
    if (cls == parent) {
        DBG_REPORT(kDWarn, "OMClassMgr::AddParentForClass : omCPtr != omParent");
        return kArgErr;
    }
    const ThMutexHolder lock(GetOMClassesMutex());
    if (IsParent(parent->GetId(), cls->GetId()))
        return kNoErr;
    if (Descends(parent, cls))  // a circle would make every walk endless
        return kArgErr;
    return CodeOf([&] {
        const AutoRelease<OMParent> link(new OMParent(parent, mark));
        return cls->ParentList()->Append(link);
    });
}

MgErr OMClassMgr::AddParentForClassId(const TDROMId& id, const TDROMId& parentId, OMParentMark mark)
{
    OMClass* const cls = FindClass(id);
    OMClass* const parent = FindClass(parentId);
    return cls && parent ? AddParentForClass(cls, parent, mark) : kArgErr;
}

bool OMClassMgr::IsMarkedParent(const TDR& type, const TDR& parentType)
{
    const OMClass* const cls = FindClass(DAZuFromTDR(type));
    if (!cls)
        return false;
    const TDROMId parent = DAZuFromTDR(parentType);
    const ThMutexHolder lock(GetOMClassesMutex());
    return HasParent(*cls, [&](const OMParent& link) { return link.mark & kOMImplements && IsSameOMId(link.parent->GetId(), parent); });
}

MgErr OMClassMgr::GetFirstParentId(const TDROMId& id, TDROMId* out)
{
    const OMClass* const cls = FindClass(id);
    if (!cls)
        return kArgErr;
    const ThMutexHolder lock(GetOMClassesMutex());
    const OMClass* const parent = cls->GetFirstParent();
    *out = parent ? parent->GetId() : TDROMId();
    return kNoErr;
}

MgErr OMClassMgr::GetRootClass(OMClass* cls, OMClass** root)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    while (cls && CountOf(cls->ParentList()))
        cls = cls->GetFirstParent();
    *root = cls;
    return cls ? kNoErr : kArgErr;
}

MgErr OMClassMgr::GetChildren(OMClass* parent, OMRefList<OMClass*>* childrenInOut)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    MgErr err = kNoErr;
    for (int32_t i = 0; i < m_classes.Count() && !err; i++)
        if (HasParent(*m_classes.At(i), [=](const OMParent& link) { return link.parent == parent; }))
            err = childrenInOut->Append(m_classes.At(i));
    return err;
}
