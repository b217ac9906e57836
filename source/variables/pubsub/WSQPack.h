// The feature pack for items that a publish-subscribe server publishes. It handles their addresses;
// they have no attributes.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class WSQFeaturePack final : public VarTypeFeaturePackBase {
public:
    static constexpr char kName[] = "WSQ";

    WSQFeaturePack();  // also creates the cache of lists
    ~WSQFeaturePack() override;

    hyx::String name() const override { return kName; }
    bool installCheck() const override { return true; }
    bool validateAttributes(const Variable& variable, int32_t& error) const override { return true; }

    // Browses to find the class of an item. An item with both a value and children counts as a
    // variable, unless the caller asks for a container. Addresses with a port are returned
    // unchanged, because no item has one.
    void resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied,
                                       JQStatus& status) const override;
    SmartPtr<dynamic::IObject> open(const URL* url, const std::string& className, const char* unused, JQStatus& status) const override;
    SmartPtr<dynamic::IEngine> openEngine(const URL* url, const std::string& classNameOrDefault, const char* unused, JQStatus& status) const override;
};

}  // namespace fq::variable
