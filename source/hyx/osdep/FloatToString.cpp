/*
 * Writes a floating-point number through a string stream that is first given the locale, notation
 * and precision. Bad settings and failed output both end in exception::UnableToConvert.
 */
#include "core/Types.h"
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include <locale>
#include <sstream>

namespace fq::hyx::osdep {

static constexpr char kFloatToStringFile[] = "fq/hyx/osdep/FloatToString";

static void PrepareFloatStream(OrNull<const char*> locale, bool scientific, int32_t precision, std::ostream& stream)
{
    if (precision < 0)
        throw exception::UnableToConvert(kFloatToStringFile, 17);
    try {
        stream.imbue(locale ? std::locale(locale) : std::locale());
        // The mask clears the other notation, since both flags together would mean hexadecimal.
        // With precision 2 and plain "C" formatting, 1234.5 gives 1234.50 or 1.23e+03.
        stream.setf(scientific ? std::ios::scientific : std::ios::fixed, std::ios::floatfield);
        stream.precision(precision);
    } catch (const std::exception&) {  // no such locale
        throw exception::UnableToConvert(kFloatToStringFile, 31);
    }
}

void Float64ToString(String& text, double value, OrNull<const char*> locale, bool scientific, int32_t precision)
{
    std::ostringstream stream;
    PrepareFloatStream(locale, scientific, precision, stream);
    if (!(stream << value))
        throw exception::UnableToConvert(kFloatToStringFile, 76);
    text = stream.str().c_str();
}

}  // namespace fq::hyx::osdep
