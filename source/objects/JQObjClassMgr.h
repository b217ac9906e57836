// The classes of the application's own objects: those of the class table, and one for each interface of a unit and for each
// strict type of a control. Each is made when somebody asks for it, or for a class below it.
#pragma once
#include "objects/JQObjClasses.h"
#include "objects/OMClassMgr.h"

class OMJQClass : public OMClass {
public:
    bool IsClassAvailable() const override { return !IsClassHobbled(GetId()); }
    bool IsClassVisible() const override;
};

class OMJQExternalClass final : public OMJQClass {};  // it has a name outside the engine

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
    MgErr CreateBuiltInClass(const TDROMId& id);  // of a class of the table
    MgErr CreateInterfaceClass(const TDROMId& id);  // of a unit's interface
    MgErr CreateStrictClass(const TDROMId& id);  // of a control with a strict type
    // flags: of OMClass::Flags, added up.
    MgErr AddChildClass(const TDROMId& id, const std::string& name, OrNull<OMClass*> parent, uint32_t flags = 0);
    [[nodiscard]] MgErr CreateBuiltInClasses();
};

TDROMId GetDAZuForJQClassId(int32_t classId);  // of a class of the table; null for others
void GetUniqueKQTypeName(std::string* name);  // for the interface of a unit
