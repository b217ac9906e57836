// The feature pack for I/O variables. Its attributes bind a variable to a channel or to an item of
// a project. Programs open channels by address.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class IndustrialFeaturePack final : public VarTypeFeaturePackBase {
public:
    static constexpr char kName[] = "Industrial";

    hyx::String name() const override { return kName; }
    bool installCheck() const override { return true; }
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
    // An address with another scheme is returned unchanged.
    void resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied,
                                       JQStatus& status) const override;
    SmartPtr<dynamic::IObject> open(const URL* url, const std::string& className, const char* unused, JQStatus& status) const override;
    SmartPtr<dynamic::IEngine> openEngine(const URL* url, const std::string& classNameOrDefault, const char* unused, JQStatus& status) const override;
};

}  // namespace fq::variable
