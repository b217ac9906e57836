// How a shared variable is set up: named attributes, each with a text. A name is that of the feature pack that owns it, a
// colon, and the attribute, as in "Scaling:RawMin". One thread at a time uses a configuration.
#pragma once
#include "hyx/StringBase.h"

namespace fq::variable {

// A getter answers whether there is such an attribute. A text that is no such value leaves the output as it was, so give it
// a default.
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
    virtual void setAttribute(const hyx::String& name, const double& value) = 0;  // six decimals
    virtual void setAttribute(const hyx::String& name, const hyx::String& value) = 0;
    void setAttribute(const hyx::String& name, const char* value) { setAttribute(name, hyx::String(value)); }  // it would become a bool
};

// The values as texts. A configuration adds the three operations on texts, and says "using" for the others of their names.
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
