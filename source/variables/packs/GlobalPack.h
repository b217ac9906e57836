// Variables of this engine alone: whether they have time stamps. No program can open one by its address.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class GlobalFeaturePack final : public VarTypeFeaturePackBase {
public:
    static constexpr char kName[] = "Global";
    static constexpr char kTimestamps[] = "EnableTimestamp";

    hyx::String name() const override { return kName; }
    bool installCheck() const override { return true; }
    bool validateAttributes(const Variable& variable, int32_t& error) const override;  // exception::UnableToConvert: neither true nor false
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override;
};

}  // namespace fq::variable
