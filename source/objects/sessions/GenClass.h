// Refnum types that outside libraries define: one class manager for each type, whose classes say which procedures of the
// library open and close a session.
#pragma once
#include "objects/OMClassMgr.h"
#include "objects/OMIds.h"
#include "objects/OMRCProps.h"
#include "types/kinds/refnums/TDSessionDAZu.h"

// Properties that one thread may replace while others use them: each record stays until the owner ends.
class GenProps {
public:
    GenProps() { m_records.push_back(std::make_unique<OMRCGenTypeProps>()), m_current = m_records.back().get(); }

    const OMRCGenTypeProps* Get() const { return m_current; }
    void Replace(std::unique_ptr<const OMRCGenTypeProps> props);  // the caller holds gRefObjMutex

private:
    std::vector<std::unique_ptr<const OMRCGenTypeProps>> m_records;
    std::atomic<const OMRCGenTypeProps*> m_current;
};

class OMRCGenClass final : public OMClass {
public:
    const OMRCGenTypeProps* GetRCProps() const override { return props.Get(); }
    GenProps props;
};

class OMRCGenClassMgr final : public OMClassMgr {
public:
    explicit OMRCGenClassMgr(const TDRUserDefinedDAZu& id) : m_id(id) {}

    MgErr Init() override;  // types ask the libraries about user data from now on
    bool EqualsKind(RefnumKind kind) const override { return IsRCGenDAZuKind(kind); }
    bool EqualsKind(const TDROMId& id) const override;  // the kind has to have the same name, letter by letter
    bool ProviderExists(const TDROMId& id, OrNull<const JQContext*> context) override { return true; }
    bool MayHaveClasses() const override { return m_id.GetKind() != kUserDefinedTagKind; }
    const OMRCGenTypeProps* GetRCProps() const override { return props.Get(); }
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) override
    {
        return AddMissingClass<OMRCGenClass>(id, name, localNameOrNone, dataNameOrNone);
    }
    using OMClassMgr::AddClass;
    const TDRUserDefinedDAZu& GetType() const { return m_id; }

    GenProps props;

private:
    const TDRUserDefinedDAZu m_id;
};

struct GMClassInfo {
    TDRUserDefinedDAZu id;
    std::string library;  // with its folder or without; empty: none
    OMRCProcNames procs = {};
    int32_t cleanupMode = 0;  // a SessionCleanupMode
    int32_t callingConvention = 1;  // a CallingConvention
    bool isStrict = false;
    TDROMId parent = {};  // null: none
    std::string registerEvent = {};
    std::string libraryInData = {};  // how flattened data name it, if it answered for them
};
// Makes the type's manager, too. A class that is there stays as it is.
// kArgErr: no kind of refnum that libraries define.
[[nodiscard]] MgErr GMRegisterClass(const GMClassInfo& info);

// The class's own, or what its type has; null: nobody knows the id.
const OMRCGenTypeProps* GMGetClassProps(const TDROMId& id);
const OMRCGenTypeProps* GMGetClassProps(OrNull<const OMClassMgr*> mgr, OrNull<const OMClass*> cls);
