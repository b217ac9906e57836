// A shared variable as it is configured: what feature packs check, and bring forward from older versions. One thread at a
// time uses it. Attributes are found whatever their case.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/VariableConfiguration.h"
#include <vector>

namespace fq::variable {

class Variable final : public MVariableConfiguration {
public:
    struct AttributeEntry {
        hyx::String name, value;
    };
    struct TypedefInfo;  // TypedefInfo.h

    explicit Variable(const hyx::String& typeName) : m_typeName(typeName) {}

    using MVariableConfiguration::getAttribute;
    using MVariableConfiguration::setAttribute;
    bool hasAttribute(const hyx::String& name) const override;
    bool getAttribute(const hyx::String& name, hyx::String& value) const override;
    void setAttribute(const hyx::String& name, const hyx::String& value) override;  // the name keeps the case that it has
    bool removeAttribute(const hyx::String& name);                                  // false: there was none
    const std::vector<AttributeEntry>& attributes() const { return m_attributes; }  // sorted

    const hyx::String& typeName() const { return m_typeName; }  // the name of the pack for its kind
    void setValue(std::unique_ptr<JqVariant> valueOrNone) { m_value = std::move(valueOrNone); }
    const JqVariant* value() const { return m_value.get(); }

private:
    size_t LowerBound(const hyx::String& name) const;
    const AttributeEntry* Find(const hyx::String& name) const;

    hyx::String m_typeName;
    std::vector<AttributeEntry> m_attributes;
    std::unique_ptr<JqVariant> m_value;
};

struct AttributeLookup {
    hyx::String value;
    bool found = false;
};

// By name, or by pack and attribute. What is no text for "true" is false.
AttributeLookup GetVariableAttribute(const Variable& variable, const hyx::String& name);
AttributeLookup GetFeaturePackAttribute(const Variable& variable, const hyx::String& pack, const hyx::String& attribute);
bool GetVariableBooleanAttribute(const Variable& variable, const hyx::String& name);
bool GetFeaturePackBooleanAttribute(const Variable& variable, const hyx::String& pack, const hyx::String& attribute);
OUTSIDE_API void SetVariableAttribute(Variable* variable, const hyx::String& name, const hyx::String& value);
void SetFeaturePackAttribute(Variable* variable, const hyx::String& pack, const hyx::String& attribute, const hyx::String& value);
OUTSIDE_API bool RemoveVariableAttribute(Variable* variable, const hyx::String& name);
OUTSIDE_API bool RemoveFeaturePackAttribute(Variable* variable, const hyx::String& pack, const hyx::String& attribute);
bool HasFeaturePackAttribute(const Variable& variable, const hyx::String& pack, const hyx::String& attribute);
void SwapAttributes(Variable* variable, const hyx::String& pack, const hyx::String& a, const hyx::String& b);
OUTSIDE_API void UniqueAttributeNames(std::vector<hyx::String>* namesInOut);  // the first of each stays

inline const hyx::String& VariableTypeName(const Variable& variable) { return variable.typeName(); }
const TDR& GetVariableDataType(const Variable& variable);  // void without a value

}  // namespace fq::variable
