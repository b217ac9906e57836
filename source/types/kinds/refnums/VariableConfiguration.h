// The configuration of a shared variable: named attributes, each stored as text. A name consists of the feature pack
// that owns the attribute, a colon and the attribute, such as "Scaling:RawMin". Only one thread at a time may use a
// configuration.
#pragma once
#include "hyx/StringBase.h"

namespace fq::variable {

// The getters return whether there is such an attribute. They leave `value` unchanged if the text can't be converted,
// so set it to a default before the call.
class IVariableConfiguration {
public:
    virtual ~IVariableConfiguration() = default;
    virtual bool hasAttribute(const hyx::String& name) const = 0;
    virtual bool getAttribute(const hyx::String& name, bool& value) const = 0;
    virtual bool getAttribute(const hyx::String& name, int32_t& value) const = 0;
    virtual bool getAttribute(const hyx::String& name, uint32_t& value) const = 0;
    virtual bool getAttribute(const hyx::String& name, double& value) const = 0;
    virtual bool getAttribute(const hyx::String& name, hyx::String& value) const = 0;
    virtual void setAttribute(const hyx::String& name, const bool& value) = 0;
    virtual void setAttribute(const hyx::String& name, const int32_t& value) = 0;
    virtual void setAttribute(const hyx::String& name, const uint32_t& value) = 0;
    virtual void setAttribute(const hyx::String& name, const double& value) = 0;  // stored with six decimals
    virtual void setAttribute(const hyx::String& name, const hyx::String& value) = 0;
    // Without this overload, a C string would be converted to bool.
    void setAttribute(const hyx::String& name, const char* value) { setAttribute(name, hyx::String(value)); }
};

// Converts the values to and from texts. A derived class implements the three functions for texts and needs "using"
// declarations for the overloads here.
class MVariableConfiguration : public IVariableConfiguration {
public:
    using IVariableConfiguration::getAttribute;
    using IVariableConfiguration::setAttribute;
    bool getAttribute(const hyx::String& name, bool& value) const override;
    bool getAttribute(const hyx::String& name, int32_t& value) const override;
    bool getAttribute(const hyx::String& name, uint32_t& value) const override;
    bool getAttribute(const hyx::String& name, double& value) const override;
    void setAttribute(const hyx::String& name, const bool& value) override;  // "True" or "False"
    void setAttribute(const hyx::String& name, const int32_t& value) override;
    void setAttribute(const hyx::String& name, const uint32_t& value) override;
    void setAttribute(const hyx::String& name, const double& value) override;
};

}  // namespace fq::variable
