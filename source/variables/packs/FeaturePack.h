// Feature packs: each owns a group of a variable's attributes. A pack for one kind of variable also
// opens variables of that kind by their address. VariableManager makes all packs at the start and
// finds them by name. Packs keep no data of variables, so any thread may use them.
#pragma once
#include "variables/addresses/URL.h"
#include "variables/objects/IObject.h"
#include "variables/packs/Variable.h"

namespace fq::variable {

class IVarTypeFeaturePack;

class IFeaturePack : public hyx::RefCountedInterface<IFeaturePack> {
public:
    virtual ~IFeaturePack() = default;
    virtual hyx::String name() const = 0;
    virtual bool validateAttributes(const Variable& variable, int32_t& error) const = 0;  // if false, error says why
    virtual bool varTypeFP() const = 0;     // whether the pack is for one kind of variable
    virtual bool installCheck() const = 0;  // whether this target has what the pack needs
    // Converts the attributes from that version to the present one.
    virtual void mutateVariableAttributes(uint32_t version, Variable* variable) const = 0;
    virtual const IVarTypeFeaturePack* iVarTypeFP() const = 0;  // null if the pack isn't for one kind of variable
};

class IVarTypeFeaturePack : public virtual IFeaturePack {
public:
    // Returns the address and the class of the object at url. classNameOrAny, the class that was
    // requested, may be empty.
    virtual void resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName,
                                               bool& isProxied, JQStatus& status) const = 0;
    // Opens the object at url. Returns null without an error if there is no object of that class.
    virtual SmartPtr<dynamic::IObject> open(const URL* url, const std::string& className, const char* unused, JQStatus& status) const = 0;
    virtual SmartPtr<dynamic::IEngine> openEngine(const URL* url, const std::string& classNameOrDefault, const char* unused,
                                                  JQStatus& status) const = 0;  // url: has no path
};

// Base of packs that only own attributes.
class FeaturePackBase : public VirtualRefCountedImplementation<IFeaturePack> {
public:
    bool varTypeFP() const override { return false; }
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override {}
    const IVarTypeFeaturePack* iVarTypeFP() const override { return nullptr; }
};

// Base of packs for one kind of variable. It opens nothing, and returns addresses unchanged.
class VarTypeFeaturePackBase : public FeaturePackBase, public IVarTypeFeaturePack {
public:
    bool varTypeFP() const override { return true; }
    const IVarTypeFeaturePack* iVarTypeFP() const override { return this; }
    void resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied,
                                       JQStatus& status) const override;
    SmartPtr<dynamic::IObject> open(const URL* url, const std::string& className, const char* unused, JQStatus& status) const override
    {
        return nullptr;
    }
    SmartPtr<dynamic::IEngine> openEngine(const URL* url, const std::string& classNameOrDefault, const char* unused, JQStatus& status) const override
    {
        return nullptr;
    }
};

}  // namespace fq::variable
