#include "objects/JQObjClassMgr.h"
#include "files/resources/ResourceManager.h"
#include "objects/OMIds.h"
#include "objects/OMLinker.h"
#include "objects/ObjManagers.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

bool OMJQClass::IsClassVisible() const
{
    constexpr int32_t kPlugInContainer = 71;  // the only strict type of a control that clients choose themselves
    return IsClassAvailable() && (!GetId().IsJQObjStrictControlDAZu() || TDRJQObjDAZu(GetId()).GetClassID() == kPlugInContainer);
}

TDROMId GetDAZuForJQClassId(int32_t classId)
{
    const TDR& type = GetClassTD(classId);
    return type.IsRefnum() ? DAZuFromTDR(type) : TDROMId();
}

OMLinkerMgr* OMJQObjClassMgr::CreateLinkerMgr() { return GetOMLinkerInterface()->CreateOMJQObjLinkerMgr(); }

// Tells whether the id names a class of the table itself, not one that descends from it.
static bool IsBuiltInClass(const TDROMId& id) { return IsSameOMId(GetDAZuForJQClassId(TDRJQObjDAZu(id).GetClassID()), id); }

MgErr OMJQObjClassMgr::AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone)
{
    const TDRJQObjDAZu object(id);
    const std::string& local = localNameOrNone.empty() ? name : localNameOrNone;
    if (IsBuiltInClass(id))
        return CreateCacheForId(id);
    if (!DAZuExists(id, nullptr) && GetObjInfoTableIdx(object.GetClassID()) < 0)
        return kArgErr;
    return object.HasQualifiedName() ? AddMissingClass<OMJQExternalClass>(id, name, local, dataNameOrNone)
                                     : AddMissingClass<OMJQClass>(id, name, local, dataNameOrNone);
}

MgErr OMJQObjClassMgr::CreateCacheForId(const TDROMId& id)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    if (DAZuExists(id, nullptr))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        if (IsBuiltInClass(id))
            return CreateBuiltInClass(id);
        if (id.IsJQObjKQOMId())
            return CreateInterfaceClass(id);
        return id.IsJQObjStrictControlDAZu() ? CreateStrictClass(id) : kNoErr;
    });
}

void GetUniqueKQTypeName(std::string* name)
{
    static constinit std::atomic<int32_t> counter = 0;
    constexpr int32_t kFormatId = 15004;
    constexpr std::string_view kNumber = "%d";
    if (!name)
        return;
    if (RGetStringToStdString(gRsrcFiles[0], name, kFormatId))
        *name = "KQ Interface Type %d";
    // Replaces only the number, because the text comes from a file and may hold anything.
    if (const size_t at = name->find(kNumber); at != std::string::npos)
        name->replace(at, kNumber.size(), std::to_string(counter++));
}

// Adds a class together with its parent. If there is no memory for it, the next request makes it anew, and completely.
MgErr OMJQObjClassMgr::AddChildClass(const TDROMId& id, const std::string& name, OrNull<OMClass*> parent, uint32_t flags)
{
    const AutoRelease<OMClass> made(TDRJQObjDAZu(id).HasQualifiedName() ? new OMJQExternalClass : new OMJQClass);
    made->flags = flags;
    MgErr err = made->Init(id, name, name, name);
    if (!err && parent)
        err = made->ParentList()->Append(AutoRelease<OMParent>(new OMParent(parent, kOMDerives)));
    return err ? err : OMClassMgr::AddClass(made);
}

MgErr OMJQObjClassMgr::CreateBuiltInClass(const TDROMId& id)
{
    constexpr int16_t kSceneClass = 123;
    const int32_t index = GetObjInfoTableIdx(TDRJQObjDAZu(id).GetClassID());
    const JQObjClassRec& rec = gJQObjs[index];
    OMClass* const parent = FindClass(GetDAZuForJQClassId(rec.parentId));
    if (rec.parentId && !parent)
        return kArgErr;
    return AddChildClass(id, "JQObj" + std::to_string(index), parent, rec.classId == kSceneClass ? uint32_t(OMClass::kScene) : 0);
}

MgErr OMJQObjClassMgr::CreateInterfaceClass(const TDROMId& id)
{
    OMClass* const base = FindClass(GetDAZuForJQClassId(TDRJQObjDAZu(id).GetClassID()));
    if (!base)
        return kArgErr;
    std::string name;
    GetUniqueKQTypeName(&name);
    return AddChildClass(id, name, base);
}

// Adds the class with a strict type as a child of the plain class.
MgErr OMJQObjClassMgr::CreateStrictClass(const TDROMId& id)
{
    constexpr int32_t kStrictTexts = 19100;
    const TDRJQObjDAZu object(id);
    OMClass* const base = FindClass(TDROMId(TDJQObjDAZuImp(object.GetClassID(), nullptr, 0, object.GetQualifiedName()).CheckIn()));
    if (!base)
        return kArgErr;
    std::string ending;
    if (RGetIndStringToStdString(gRsrcFiles[0], &ending, kStrictTexts, 1))
        ending.clear();
    return AddChildClass(id, base->GetDataName() + ending, base);
}

// Creates all classes of the table, so that lists show them whether or not they have been used.
MgErr OMJQObjClassMgr::CreateBuiltInClasses()
{
    for (const JQObjClassRec& rec : gJQObjs)
        if (const MgErr err = CreateCacheForId(GetDAZuForJQClassId(rec.classId)))
            return err;
    return kNoErr;
}

MgErr OMJQObjClassMgr::GetClassList(OMRefList<OMClass*>* classesInOut)
{
    const MgErr err = CreateBuiltInClasses();
    return err ? err : OMClassMgr::GetClassList(classesInOut);
}

MgErr OMJQObjClassMgr::GetChildren(OMClass* parent, OMRefList<OMClass*>* childrenInOut)
{
    const MgErr err = CreateBuiltInClasses();
    return err ? err : OMClassMgr::GetChildren(parent, childrenInOut);
}
