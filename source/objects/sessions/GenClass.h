// Refnum types that outside libraries define: one class manager for each type, whose classes say which procedures of the
// library open and close a session.
#pragma once
#include "objects/OMClassMgr.h"
#include "objects/OMRCProps.h"
#include "types/kinds/refnums/TDSessionDAZu.h"

class OMRCGenClass final : public OMClass {
public:
    const OMRCGenTypeProps* GetRCProps() const override { return &m_props; }
    OMRCGenTypeProps& Props() { return m_props; }

private:
    OMRCGenTypeProps m_props;
};

class OMRCGenClassMgr final : public OMClassMgr {
public:
    explicit OMRCGenClassMgr(const TDRUserDefinedDAZu& id) : m_id(id) {}

    MgErr Init() override { return kNoErr; }
    bool EqualsKind(int16_t kind) const override { return m_id.GetKind() == kind; }
    bool EqualsKind(const TDROMId& id) const override;  // the kind has to have the same name, letter by letter
    bool ProviderExists(const TDROMId&, const JQContext*) override { return true; }
    const OMRCGenTypeProps* GetRCProps() const override { return &m_props; }
    OMRCGenTypeProps& Props() { return m_props; }
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localName, const std::string& dataName) override
    {
        return AddMissingClass<OMRCGenClass>(id, name, localName, dataName);
    }
    using OMClassMgr::AddClass;

private:
    const TDRUserDefinedDAZu m_id;
    OMRCGenTypeProps m_props;
};

struct GMClassInfo {
    TDRUserDefinedDAZu id;
    std::string library;  // with its folder or without
    OMRCProcNames procs;
    int32_t cleanupMode = 0;
    int32_t callingConvention = 1;
    bool isStrict = false;
    TDROMId parent;  // null: none
};
// Makes the type's manager, too. A class that is there gets what was registered now.
[[nodiscard]] MgErr GMRegisterClassCore(const GMClassInfo& info);
// The class's own, or what its type has; null: nobody knows the id.
const OMRCGenTypeProps* GMGetClassProps(const TDROMId& id);

// A class as compiled code describes it, with the classes around it: all in one block, whose links and texts are offsets
// from the record. 0: there is none.
struct GMRCClassDefinition {
    uint32_t marks;  // two bytes: this class, and its children, have been registered
    uint32_t kindName, className;
    uint32_t parent, nextSibling, firstChild;
    int16_t unused, kind;
    int32_t cleanupMode;
    uint32_t library;
    int32_t callingConvention;
    uint32_t open, close, closeProxy, registerEvent, unregisterEvent, openWithContext, openProxy, leafClass;

    const char* Text(uint32_t offset) const { return offset ? reinterpret_cast<const char*>(this) + offset : ""; }
    GMRCClassDefinition* At(uint32_t offset) const { return offset ? reinterpret_cast<GMRCClassDefinition*>(uintptr_t(this) + offset) : nullptr; }
    uint8_t* Marks() const { return reinterpret_cast<uint8_t*>(uintptr_t(this) + marks); }
};
static_assert(sizeof(GMRCClassDefinition) == 72);
