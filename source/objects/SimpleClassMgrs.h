// Managers for kinds of refnums whose owners add the classes themselves: Feedlink connections and user events.
#pragma once
#include "objects/OMClassMgr.h"

class OMSimpleClassMgr : public OMClassMgr {
public:
    MgErr Init() override { return kNoErr; }
    using OMClassMgr::EqualsKind;
    bool EqualsKind(RefnumKind kind) const override { return kind == m_kind; }
    using OMClassMgr::AddClass;
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) override;
    const std::string& GetClassName() const { return m_className; }

    // Build what a class offers. These managers have nothing to build.
    virtual MgErr BuildProps(const TDROMId& id) { return kNoErr; }
    virtual MgErr BuildMethods(const TDROMId& id) { return kNoErr; }
    virtual MgErr BuildEvents(const TDROMId& id) { return kNoErr; }

protected:
    OMSimpleClassMgr(RefnumKind kind, const char* className) : m_kind(kind), m_className(className) {}

private:
    const RefnumKind m_kind;
    const std::string m_className;
};

class OMFeedlinkClassMgr final : public OMSimpleClassMgr {
public:
    OMFeedlinkClassMgr() : OMSimpleClassMgr(kRefFeedlink, "Feedlink") {}
};

// All user events belong to one class.
class OMUserEventClassMgr final : public OMSimpleClassMgr {
public:
    OMUserEventClassMgr() : OMSimpleClassMgr(kRefUserEvent, "User Event") {}
    OMClass* DAZuExists(const TDROMId& idOrNone, OrNull<const JQContext*> contextOrOwn) override { return EqualsKind(idOrNone) ? ClassAt(0) : nullptr; }
};
