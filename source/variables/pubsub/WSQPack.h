// Items that a publish-subscribe server publishes: their addresses. They have no attributes.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class WSQFeaturePack final : public VarTypeFeaturePackBase {
public:
    static constexpr char kName[] = "WSQ";

    WSQFeaturePack();  // with the cache of listings
    ~WSQFeaturePack() override;

    hyx::String name() const override { return kName; }
    bool installCheck() const override { return true; }
    bool validateAttributes(const Variable& variable, int32_t& error) const override { return true; }

    // Addresses with a port are left alone: no item has one. Finding the class browses. An item that has a value and children is
    // a variable, unless the caller asks for a container.
    void resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied,
                                       JQStatus& status) const override;
    SmartPtr<dynamic::IObject> open(const URL* url, const std::string& className, const char* unused, JQStatus& status) const override;
    SmartPtr<dynamic::IEngine> openEngine(const URL* url, const std::string& classNameOrDefault, const char* unused, JQStatus& status) const override;
};

}  // namespace fq::variable
