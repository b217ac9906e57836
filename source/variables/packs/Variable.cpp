#include "variables/packs/Variable.h"
#include "hyx/osdep/NumberText.h"
#include "types/core/variants/JqVariantInterface.h"
#include <algorithm>

namespace fq::variable {

using hyx::String;

// -- The attributes, sorted by their names without regard to case

size_t Variable::LowerBound(const String& name) const { return size_t(std::ranges::lower_bound(m_attributes, name, {}, &AttributeEntry::name) - m_attributes.begin()); }

const Variable::AttributeEntry* Variable::Find(const String& name) const
{
    const size_t place = LowerBound(name);
    return place < m_attributes.size() && m_attributes[place].name == name ? &m_attributes[place] : nullptr;
}

bool Variable::hasAttribute(const String& name) const { return Find(name); }

bool Variable::getAttribute(const String& name, String& value) const
{
    const AttributeEntry* const entry = Find(name);
    if (entry)
        value = entry->value;
    return entry;
}

void Variable::setAttribute(const String& name, const String& value)
{
    const size_t place = LowerBound(name);
    if (Find(name))
        m_attributes[place].value = value;
    else
        m_attributes.insert(m_attributes.begin() + ptrdiff_t(place), {name, value});
}

bool Variable::removeAttribute(const String& name)
{
    const AttributeEntry* const entry = Find(name);
    if (entry)
        m_attributes.erase(m_attributes.begin() + (entry - m_attributes.data()));
    return entry;
}

const TDR& GetVariableDataType(const Variable& variable) { return *JqVariantGetType(variable.value()); }

// -- By name, and by pack and attribute

static String Joined(const String& pack, const String& attribute) { return pack + String(":") + attribute; }

AttributeLookup GetVariableAttribute(const Variable& variable, const String& name)
{
    AttributeLookup lookup;
    lookup.found = variable.getAttribute(name, lookup.value);
    return lookup;
}
AttributeLookup GetFeaturePackAttribute(const Variable& variable, const String& pack, const String& attribute)
{
    return GetVariableAttribute(variable, Joined(pack, attribute));
}

bool GetVariableBooleanAttribute(const Variable& variable, const String& name)
{
    return hyx::osdep::StringToBoolean(GetVariableAttribute(variable, name).value, false);
}
bool GetFeaturePackBooleanAttribute(const Variable& variable, const String& pack, const String& attribute)
{
    return GetVariableBooleanAttribute(variable, Joined(pack, attribute));
}

void SetVariableAttribute(Variable* variable, const String& name, const String& value) { variable->setAttribute(name, value); }
void SetFeaturePackAttribute(Variable* variable, const String& pack, const String& attribute, const String& value)
{
    variable->setAttribute(Joined(pack, attribute), value);
}

bool RemoveVariableAttribute(Variable* variable, const String& name) { return variable->removeAttribute(name); }
bool RemoveFeaturePackAttribute(Variable* variable, const String& pack, const String& attribute) { return variable->removeAttribute(Joined(pack, attribute)); }
bool HasFeaturePackAttribute(const Variable& variable, const String& pack, const String& attribute) { return variable.hasAttribute(Joined(pack, attribute)); }

void SwapAttributes(Variable* variable, const String& pack, const String& a, const String& b)
{
    const AttributeLookup values[] = {GetFeaturePackAttribute(*variable, pack, a), GetFeaturePackAttribute(*variable, pack, b)};
    const String names[] = {Joined(pack, b), Joined(pack, a)};
    for (int i = 0; i < 2; i++)
        if (values[i].found)
            variable->setAttribute(names[i], values[i].value);
        else
            variable->removeAttribute(names[i]);
}

void UniqueAttributeNames(std::vector<String>* namesInOut)
{
    std::vector<String> unique;
    for (const String& name : *namesInOut)
        if (std::ranges::find(unique, name) == unique.end())
            unique.push_back(name);
    namesInOut->swap(unique);
}

}  // namespace fq::variable
