// Attributes that variables of every kind may have. What they ask for is done elsewhere, by whoever deploys or reads the
// variable; here they are checked, and brought forward from older versions.
#pragma once
#include "variables/packs/FeaturePack.h"
#include <span>

namespace fq::variable {

struct PackAttribute {
    const char* name;       // without the pack's
    bool isNumber = false;  // a floating-point number
};

class AttributeFeaturePack : public FeaturePackBase {
public:
    hyx::String name() const override { return m_name; }
    std::span<const PackAttribute> attributes() const { return m_attributes; }
    bool installCheck() const override;
    bool validateAttributes(const Variable& variable, int32_t& error) const override { return true; }
    // Numbers were once written as the machine's language has them.
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override;

protected:
    enum Need : uint8_t { kAlwaysThere, kIfConfigured };
    AttributeFeaturePack(const char* nameToKeep, std::span<const PackAttribute> attributesToKeep, Need need = kAlwaysThere)
        : m_name(nameToKeep), m_attributes(attributesToKeep), m_need(need)
    {
    }
    AttributeLookup Get(const Variable& variable, const char* attribute) const { return GetFeaturePackAttribute(variable, m_name, attribute); }

private:
    const char* const m_name;
    const std::span<const PackAttribute> m_attributes;
    const Need m_need;
};

struct AlarmingFeaturePack final : AttributeFeaturePack {
    AlarmingFeaturePack();
};
struct DescriptionFeaturePack final : AttributeFeaturePack {
    DescriptionFeaturePack();
};
struct SecurityFeaturePack final : AttributeFeaturePack {  // nobody here enforces its list: it protects nothing
    SecurityFeaturePack();
};
struct UpdateDeadbandFeaturePack final : AttributeFeaturePack {
    UpdateDeadbandFeaturePack();
};

struct InitialValueFeaturePack final : AttributeFeaturePack {
    InitialValueFeaturePack();
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override;  // of doubles alone
};

struct LoggingFeaturePack final : AttributeFeaturePack {
    LoggingFeaturePack();
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
};

struct ScalingFeaturePack final : AttributeFeaturePack {
    ScalingFeaturePack();
    bool validateAttributes(const Variable& variable, int32_t& error) const override;  // only linear and square-root scaling have a range
};

// Each of them that the variable has, with six decimals; more where these would change its value.
// exception::UnableToConvert: one is no number.
void NormalizeNumericAttributes(const hyx::String& pack, std::span<const PackAttribute> attributes, Variable* variable);

}  // namespace fq::variable
