// The feature pack for variables that this or another machine publishes on the network. It handles
// their configuration and their addresses.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class NetworkFeaturePack final : public VarTypeFeaturePackBase {
public:
    static constexpr char kName[] = "Network";

    hyx::String name() const override { return kName; }
    bool installCheck() const override { return true; }
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override;

    // Asks the machine for the class of the item. Addresses with a port are returned unchanged,
    // because no variable has one.
    void resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied,
                                       JQStatus& status) const override;
    SmartPtr<dynamic::IObject> open(const URL* url, const std::string& className, const char* unused, JQStatus& status) const override;
    SmartPtr<dynamic::IEngine> openEngine(const URL* url, const std::string& classNameOrDefault, const char* unused, JQStatus& status) const override;
};

}  // namespace fq::variable
