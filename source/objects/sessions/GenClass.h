// Refnum types that outside libraries define. Each type has a class manager; its classes name the library's
// procedures that open and close a session.
#pragma once
#include "objects/OMClassMgr.h"
#include "objects/OMIds.h"
#include "objects/OMRCProps.h"
#include "types/kinds/refnums/TDSessionDAZu.h"

// Properties that one thread may replace while others read them: old records are kept until this object is
// deleted.
class GenProps {
public:
    GenProps() { m_records.push_back(std::make_unique<OMRCGenTypeProps>()), m_current = m_records.back().get(); }

    const OMRCGenTypeProps* Get() const { return m_current; }
    void Replace(std::unique_ptr<const OMRCGenTypeProps> props);  // call with gRefObjMutex held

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

    MgErr Init() override;  // from then on the type system asks the libraries about user data
    bool EqualsKind(RefnumKind kind) const override { return IsRCGenDAZuKind(kind); }
    bool EqualsKind(const TDROMId& id) const override;  // true if the kind's name is the same, including case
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
    std::string library;  // with or without its folder; may be empty
    OMRCProcNames procs = {};
    int32_t cleanupMode = 0;  // see RegisterSessionCleanup
    int32_t callingConvention = 1;
    bool isStrict = false;
    TDROMId parent = {};  // null if there is none
    std::string registerEvent = {};
    std::string libraryInData = {};  // how flattened data name the library, if the class was registered from such data; else empty
};
// Registers a class, and its type's manager if necessary. An existing class isn't changed. Returns kArgErr if
// libraries can't define this kind of refnum.
[[nodiscard]] MgErr GMRegisterClass(const GMClassInfo& info);

// Return the properties of the class, or else those of its type; null if the id is unknown.
const OMRCGenTypeProps* GMGetClassProps(const TDROMId& id);
const OMRCGenTypeProps* GMGetClassProps(OrNull<const OMClassMgr*> mgr, OrNull<const OMClass*> cls);
