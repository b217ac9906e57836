// Manages the classes of the application's own objects: those in the class table, one for each unit's interface,
// and one for each strict type of a control. A class is made when it, or a class below it, is first needed.
#pragma once
#include "objects/JQObjClasses.h"
#include "objects/OMClassMgr.h"

class OMJQClass : public OMClass {
public:
    bool IsClassAvailable() const override { return !IsClassHobbled(GetId()); }
    bool IsClassVisible() const override;
};

class OMJQExternalClass final : public OMJQClass {};  // a class with a name outside the engine

class OMJQObjClassMgr final : public OMClassMgr {
public:
    MgErr Init() override { return LoadName(kJQObjectsName); }
    using OMClassMgr::EqualsKind;
    bool EqualsKind(RefnumKind kind) const override { return kind == kRefJQObj; }
    bool ProviderExists(const TDROMId& id, OrNull<const JQContext*> context) override { return true; }
    bool LinkerMgrExists() const override { return true; }
    OMLinkerMgr* CreateLinkerMgr() override;
    MgErr CreateCacheForId(const TDROMId& id) override;
    using OMClassMgr::AddClass;
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) override;
    MgErr GetClassList(OMRefList<OMClass*>* classesInOut) override;
    MgErr GetChildren(OMClass* parent, OMRefList<OMClass*>* childrenInOut) override;

private:
    MgErr CreateBuiltInClass(const TDROMId& id);  // for a class in the table
    MgErr CreateInterfaceClass(const TDROMId& id);  // for the interface of a unit
    MgErr CreateStrictClass(const TDROMId& id);  // for a control with a strict type
    // flags: OMClass::Flags, added up.
    MgErr AddChildClass(const TDROMId& id, const std::string& name, OrNull<OMClass*> parent, uint32_t flags = 0);
    [[nodiscard]] MgErr CreateBuiltInClasses();
};

TDROMId GetDAZuForJQClassId(int32_t classId);  // null for classes that aren't in the table
void GetUniqueKQTypeName(std::string* name);  // makes a name for the interface of a unit
