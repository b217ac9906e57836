#include "types/kinds/refnums/VariableConfiguration.h"
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include <sstream>

namespace fq::variable {

using hyx::String;

// Reads the number at the start of the text. Without a number `value` remains unchanged.
template <class Number> static void ReadNumber(const String& text, Number& value)
{
    std::istringstream stream{std::string(text.view())};
    Number read;
    if (stream >> read)
        value = read;
}

template <class Value, class Convert> static bool GetAs(const MVariableConfiguration& variable, const String& name, Value& value, Convert convert)
{
    String text;
    const bool found = variable.getAttribute(name, text);
    if (found)
        convert(text, value);
    return found;
}

bool MVariableConfiguration::getAttribute(const String& name, bool& value) const
{
    return GetAs(*this, name, value, [](const String& text, bool& to) { to = hyx::osdep::StringToBoolean(text, to); });
}
bool MVariableConfiguration::getAttribute(const String& name, int32_t& value) const { return GetAs(*this, name, value, ReadNumber<int32_t>); }
bool MVariableConfiguration::getAttribute(const String& name, uint32_t& value) const { return GetAs(*this, name, value, ReadNumber<uint32_t>); }
bool MVariableConfiguration::getAttribute(const String& name, double& value) const
{
    return GetAs(*this, name, value, [](const String& text, double& to) {
        try {
            to = hyx::osdep::StringToFloat64(text, "C");
        } catch (const hyx::exception::Exception&) {  // `to` keeps the caller's default
        }
    });
}

void MVariableConfiguration::setAttribute(const String& name, const bool& value) { setAttribute(name, String(value ? "True" : "False")); }
void MVariableConfiguration::setAttribute(const String& name, const int32_t& value) { setAttribute(name, String(std::to_string(value).c_str())); }
void MVariableConfiguration::setAttribute(const String& name, const uint32_t& value) { setAttribute(name, String(std::to_string(value).c_str())); }
void MVariableConfiguration::setAttribute(const String& name, const double& value)
{
    String text;
    hyx::osdep::Float64ToString(text, value, "C", false, 6);
    setAttribute(name, text);
}

}  // namespace fq::variable
