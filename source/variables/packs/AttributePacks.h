// Attributes that variables of every kind may have. Nothing in the engine acts on them; here they are only checked, and
// converted from older versions.
#pragma once
#include "variables/packs/FeaturePack.h"
#include <span>

namespace fq::variable {

struct PackAttribute {
    const char* name;       // without the name of the pack
    bool isNumber = false;  // a floating-point number
};

class AttributeFeaturePack : public FeaturePackBase {
public:
    hyx::String name() const override { return m_name; }
    std::span<const PackAttribute> attributes() const { return m_attributes; }
    bool installCheck() const override;
    bool validateAttributes(const Variable& variable, int32_t& error) const override { return true; }
    // Older versions wrote numbers in the format of the machine's language.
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
struct SecurityFeaturePack final : AttributeFeaturePack {  // the engine doesn't enforce its access list, so it protects nothing
    SecurityFeaturePack();
};
struct UpdateDeadbandFeaturePack final : AttributeFeaturePack {
    UpdateDeadbandFeaturePack();
};

struct InitialValueFeaturePack final : AttributeFeaturePack {
    InitialValueFeaturePack();
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
    void mutateVariableAttributes(uint32_t version, Variable* variable) const override;  // only converts the values of doubles
};

struct LoggingFeaturePack final : AttributeFeaturePack {
    LoggingFeaturePack();
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
};

struct ScalingFeaturePack final : AttributeFeaturePack {
    ScalingFeaturePack();
    // Checks the range, which only linear and square-root scaling have.
    bool validateAttributes(const Variable& variable, int32_t& error) const override;
};

// Writes each of these attributes that the variable has with six decimals, or more if that would
// change its value. Throws exception::UnableToConvert if one is no number.
void NormalizeNumericAttributes(const hyx::String& pack, std::span<const PackAttribute> attributes, Variable* variable);

}  // namespace fq::variable
