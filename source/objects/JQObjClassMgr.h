// The classes of the application's own objects. Those of the class table are there from the start; each interface of a unit
// and each strict type of a control gets a class of its own when somebody asks for it.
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
    // Once; later calls answer 0. kArgErr: some classes could not be made.
    MgErr Init() override;
    using OMClassMgr::EqualsKind;
    bool EqualsKind(int16_t kind) const override { return kind == kRefJQObj; }
    bool ProviderExists(const TDROMId&, const JQContext*) override { return true; }
    bool LinkerMgrExists() const override { return true; }
    OMLinkerMgr* CreateLinkerMgr() override;
    MgErr CreateCacheForId(const TDROMId& id) override;
    using OMClassMgr::AddClass;
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localName, const std::string& dataName) override;

private:
    MgErr AddBuiltInClasses(int16_t parentId);
    MgErr AddBuiltInClass(int32_t index);
    MgErr AddChildClass(const TDROMId& id, const std::string& name, OMClass* parent);
    MgErr CreateInterfaceClass(const TDROMId& id);
    MgErr CreateStrictClass(const TDROMId& id);

    bool m_isInited = false;
};

TDROMId GetDAZuForJQClassId(int32_t classId);  // of a class of the table; null for others
void GetUniqueKQTypeName(std::string* name);   // for the interface of a unit
