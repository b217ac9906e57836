// Feature packs: each owns a group of a variable's attributes. Those for a kind of variable also open variables of that kind
// by their address. VariableManager makes all of them at the start, and finds them by name; they keep nothing of a variable,
// and any thread may ask.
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
    virtual bool validateAttributes(const Variable& variable, int32_t& error) const = 0;  // false: *error says why
    virtual bool varTypeFP() const = 0;     // it is for a kind of variable
    virtual bool installCheck() const = 0;  // this target has what it needs
    virtual void mutateVariableAttributes(uint32_t version, Variable* variable) const = 0;  // from that version to this one
    virtual const IVarTypeFeaturePack* iVarTypeFP() const = 0;  // null: none for a kind
};

class IVarTypeFeaturePack : public virtual IFeaturePack {
public:
    // The address and the class of what is there. The class that is asked for may be empty.
    virtual void resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName,
                                               bool& isProxied, JQStatus& status) const = 0;
    // Null without an error: there is none of that class. The text is what the program gave.
    virtual SmartPtr<dynamic::IObject> open(const URL* url, const std::string& className, const char* unused, JQStatus& status) const = 0;
    virtual SmartPtr<dynamic::IEngine> openEngine(const URL* url, const std::string& classNameOrDefault, const char* unused,
                                                  JQStatus& status) const = 0;  // url: without a path
};

// For packs that own attributes and nothing else.
class FeaturePackBase : public VirtualRefCountedImplementation<IFeaturePack> {
public:
    bool varTypeFP() const override { return false; }
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override {}
    const IVarTypeFeaturePack* iVarTypeFP() const override { return nullptr; }
};

// Opens nothing, and takes an address as it is.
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
