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

// The class table

MgErr OMJQObjClassMgr::AddBuiltInClass(int32_t index)
{
    const JQObjClassRec& rec = gJQObjs[index];
    const TDROMId id = GetDAZuForJQClassId(rec.classId);
    if (!id)
        return kArgErr;
    const std::string name = "JQObj" + std::to_string(index);
    if (const MgErr err = AddMissingClass<OMJQClass>(id, name, name, name))
        return err;
    OMClass* const cls = DAZuExists(id, nullptr);
    constexpr int16_t kSceneClass = 123;
    if (rec.classId == kSceneClass)
        cls->flags |= OMClass::kScene;
    OMClass* const parent = DAZuExists(GetDAZuForJQClassId(rec.parentId), nullptr);
    return parent ? AddParentForClass(cls, parent, kOMDerives) : kNoErr;
}

// A class that fails doesn't keep the others away; the first error is the answer.
MgErr OMJQObjClassMgr::AddBuiltInClasses(int16_t parentId)
{
    MgErr first = kNoErr;
    for (int32_t i = 0; i < gNumJQObjs; i++) {
        if (gJQObjs[i].parentId != parentId)
            continue;
        MgErr err = AddBuiltInClass(i);
        if (!err)
            err = AddBuiltInClasses(gJQObjs[i].classId);
        first = first ? first : err;
    }
    return first;
}

MgErr OMJQObjClassMgr::Init()
{
    const ThMutexHolder lock(GetOMClassesMutex());
    if (std::exchange(m_isInited, true))
        return kNoErr;
    const MgErr err = LoadName(kJQObjectsName);
    return err ? err : CodeOf([this] { return AddBuiltInClasses(0); });
}

// Classes that are made when somebody asks

MgErr OMJQObjClassMgr::AddClass(const TDROMId& id, const std::string& name, const std::string& localName, const std::string& dataName)
{
    const TDRJQObjDAZu object(id);
    const std::string& local = localName.empty() ? name : localName;
    if (!DAZuExists(id, nullptr) && GetObjInfoTableIdx(object.GetClassID()) < 0)
        return kArgErr;
    return object.HasQualifiedName() ? AddMissingClass<OMJQExternalClass>(id, name, local, dataName)
                                     : AddMissingClass<OMJQClass>(id, name, local, dataName);
}

MgErr OMJQObjClassMgr::CreateCacheForId(const TDROMId& id)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    if (const MgErr err = Init())
        return err;
    if (DAZuExists(id, nullptr))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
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
    // The text comes from a file: only its number is replaced, whatever else it holds.
    if (const size_t at = name->find(kNumber); at != std::string::npos)
        name->replace(at, kNumber.size(), std::to_string(counter++));
}

// It has its parent from the beginning: a class that memory has no room for is made by the next who asks, and whole.
MgErr OMJQObjClassMgr::AddChildClass(const TDROMId& id, const std::string& name, OMClass* parent)
{
    if (!parent)
        return kArgErr;
    const AutoRelease<OMClass> made(TDRJQObjDAZu(id).HasQualifiedName() ? new OMJQExternalClass : new OMJQClass);
    const AutoRelease<OMParent> link(new OMParent(parent, kOMDerives));
    MgErr err = made->Init(id, name, name, name);
    if (!err)
        err = made->ParentList()->Append(link);
    return err ? err : OMClassMgr::AddClass(made);
}

MgErr OMJQObjClassMgr::CreateInterfaceClass(const TDROMId& id)
{
    std::string name;
    GetUniqueKQTypeName(&name);
    return AddChildClass(id, name, DAZuExists(GetDAZuForJQClassId(TDRJQObjDAZu(id).GetClassID()), nullptr));
}

// A child of the same class without the strict type.
MgErr OMJQObjClassMgr::CreateStrictClass(const TDROMId& id)
{
    constexpr int32_t kStrictTexts = 19100;
    const TDRJQObjDAZu object(id);
    const TDROMId baseId(TDJQObjDAZuImp(object.GetClassID(), nullptr, 0, object.GetQualifiedName()).CheckIn());
    OMClass* const base = DAZuExists(baseId, nullptr);
    if (!base)
        return kArgErr;
    std::string ending;
    if (RGetIndStringToStdString(gRsrcFiles[0], &ending, kStrictTexts, 1))
        ending.clear();
    return AddChildClass(id, base->GetDataName() + ending, base);
}
