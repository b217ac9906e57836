// The configuration of a shared variable, which feature packs check and convert from older
// versions. Only one thread at a time may use it. The case of attribute names doesn't matter.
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
    void setAttribute(const hyx::String& name, const hyx::String& value) override;  // an existing attribute keeps the case of its name
    bool removeAttribute(const hyx::String& name);                                  // returns false if there was none
    const std::vector<AttributeEntry>& attributes() const { return m_attributes; }  // sorted

    const hyx::String& typeName() const { return m_typeName; }  // the name of the feature pack for its kind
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

// These find an attribute by its full name, or by the names of the pack and the attribute. The
// Boolean functions return false for all texts that don't mean "true".
AttributeLookup GetVariableAttribute(const Variable& variable, const hyx::String& name);
AttributeLookup GetFeaturePackAttribute(const Variable& variable, const hyx::String& pack, const hyx::String& attribute);
bool GetVariableBooleanAttribute(const Variable& variable, const hyx::String& name);
bool GetFeaturePackBooleanAttribute(const Variable& variable, const hyx::String& pack, const hyx::String& attribute);
CPP_API void SetVariableAttribute(Variable* variable, const hyx::String& name, const hyx::String& value);
void SetFeaturePackAttribute(Variable* variable, const hyx::String& pack, const hyx::String& attribute, const hyx::String& value);
CPP_API bool RemoveVariableAttribute(Variable* variable, const hyx::String& name);
CPP_API bool RemoveFeaturePackAttribute(Variable* variable, const hyx::String& pack, const hyx::String& attribute);
bool HasFeaturePackAttribute(const Variable& variable, const hyx::String& pack, const hyx::String& attribute);
void SwapAttributes(Variable* variable, const hyx::String& pack, const hyx::String& a, const hyx::String& b);
CPP_API void UniqueAttributeNames(std::vector<hyx::String>* namesInOut);  // removes duplicates; the first of each remains

inline const hyx::String& VariableTypeName(const Variable& variable) { return variable.typeName(); }
const TDR& GetVariableDataType(const Variable& variable);  // void if there is no value

}  // namespace fq::variable
