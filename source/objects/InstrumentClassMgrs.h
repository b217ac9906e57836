// Managers for the classes of instrument sessions, which drivers add, and for the one class of event
// registrations.
#pragma once
#include "files/paths/PathRef.h"
#include "objects/OMClassMgr.h"

class OMRCPropsLibraryResolver;

// A class that is served by a driver's library.
class OMRCClass : public OMClass {
public:
    explicit OMRCClass(OrNull<ConstPath> path = nullptr);  // path of the library; the class copies it

    const PathRef& GetPath() const { return m_path; }
    OMRCPropsLibraryResolver* GetProps() const { return m_props.get(); }  // null until SetProps is called
    void SetProps(std::unique_ptr<OMRCPropsLibraryResolver> props);

protected:
    ~OMRCClass() override;

private:
    const PathRef m_path;
    std::unique_ptr<OMRCPropsLibraryResolver> m_props;
};

class OMRCVisaClass final : public OMRCClass {
public:
    using OMRCClass::OMRCClass;
};

class OMRCIVIClass final : public OMRCClass {
public:
    using OMRCClass::OMRCClass;
};

template <int16_t kKind, class Class> class OMInstrumentClassMgr : public OMClassMgr {
public:
    MgErr Init() override { return kNoErr; }
    using OMClassMgr::EqualsKind;
    bool EqualsKind(RefnumKind kind) const override { return kind == kKind; }
    using OMClassMgr::AddClass;
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) override
    {
        return AddClass(id, name, localNameOrNone, dataNameOrNone, nullptr);
    }
    virtual MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone,
                           OrNull<ConstPath> path)
    {
        return AddMissingClass<Class>(id, name, localNameOrNone, dataNameOrNone, path);
    }
};
using OMVisaClassMgr = OMInstrumentClassMgr<kRefVisa, OMRCVisaClass>;
using OMIVIClassMgr = OMInstrumentClassMgr<kRefIVI, OMRCIVIClass>;
using OMOculClassMgr = OMInstrumentClassMgr<kRefOcul, OMRCClass>;  // images

class OMEventRegClassMgr final : public OMClassMgr {
public:
    MgErr Init() override;
    using OMClassMgr::EqualsKind;
    bool EqualsKind(RefnumKind kind) const override { return kind == kRefEventReg; }
    bool ProviderExists(const TDROMId& id, OrNull<const JQContext*> context) override { return true; }
    using OMClassMgr::AddClass;
    MgErr AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone) override;

private:
    bool m_isInited = false;
};
