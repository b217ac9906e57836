#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"

namespace fq::hyx::osdep {

bool StringToBoolean(const String& text)
{
    if (text == "True")
        return true;
    if (text == "False")
        return false;
    throw exception::UnableToConvert("fq/hyx/osdep/StringToBoolean", __LINE__);
}

bool StringToBoolean(const String& text, bool defaultValue) noexcept
{
    try {
        return StringToBoolean(text);
    } catch (const exception::UnableToConvert&) {
        return defaultValue;
    }
}

}  // namespace fq::hyx::osdep
