// The feature pack for variables that only this engine has. Its attribute says whether they have
// time stamps. Programs can't open such variables by address.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class GlobalFeaturePack final : public VarTypeFeaturePackBase {
public:
    static constexpr char kName[] = "Global";
    static constexpr char kTimestamps[] = "EnableTimestamp";

    hyx::String name() const override { return kName; }
    bool installCheck() const override { return true; }
    // Throws exception::UnableToConvert if the attribute is neither true nor false.
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override;
};

}  // namespace fq::variable
