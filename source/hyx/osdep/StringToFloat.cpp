#include "core/Types.h"
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include <locale>
#include <sstream>

namespace fq::hyx::osdep {

static constexpr char kStringToFloatFile[] = "fq/hyx/osdep/StringToFloat";

double StringToFloat64(const String& text, OrNull<const char*> locale)
{
    std::istringstream stream(text.c_str());
    try {
        stream.imbue(locale ? std::locale(locale) : std::locale());
    } catch (const std::runtime_error&) {  // no such locale
        throw exception::UnableToConvert(kStringToFloatFile, 20);
    }
    double value = 0;
    if (!(stream >> value))
        throw exception::UnableToConvert(kStringToFloatFile, 20);
    return value;
}

}  // namespace fq::hyx::osdep
