/*
 * Checks that two waveform operands have matching intervals, or copies the second operand's
 * waveforms to the result. Waveforms hides whether an operand is one waveform or an array, so that
 * PrimitiveDDTFixup can count and index both alike. The check and the copy exclude each other
 * within one call.
 */
#include "data/waveforms/DynamicDataFixup.h"
#include "data/waveforms/MeasureClasses.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>
#include <cmath>

namespace {
class Waveforms {
public:
    Waveforms(void* operand, bool isArray) : m_array(isArray ? *static_cast<UHandle*>(operand) : nullptr), m_single(isArray ? nullptr : operand) {}
    int32_t Count() const { return m_single ? 1 : m_array ? GetDimensionSize(*m_array, 0) : 0; }
    void* At(int32_t index) const { return m_single ? m_single : GetEltPtr(GetMDTClass(kFloat64Waveform)->GetTDRArray(), m_array, &index); }
    // A lone waveform is paired with each waveform of the other operand, so its index is ignored.
    double IntervalAt(int32_t index) const { return *static_cast<const double*>(Type().GetMDTElement().GetEltDataPtr(1, At(Count() == 1 ? 0 : index))); }
    static TDRMeasureData Type() { return TDRMeasureData(GetMDTClass(kFloat64Waveform)->GetTDR()); }

private:
    UHandle m_array;
    void* m_single;
};
}  // namespace

static bool AreSameInterval(double a, double b)
{
    constexpr double kDigits = 6;
    // Equal values must leave here, because the logarithm of a zero difference is infinite.
    if (a == b)
        return true;
    if (!std::isfinite(a) || !std::isfinite(b))
        return false;
    const double difference = std::log10(std::fabs(a - b));
    // For 1 and 1.0000001 the logarithms are about 0 and -7, which lie at least 6 apart, so the
    // intervals match. Next to zero, the difference itself may be at most 0.000001.
    return a == 0 || b == 0 ? difference <= -kDigits : std::fabs(std::log10(std::max(std::fabs(a), std::fabs(b))) - difference) >= kDigits;
}

MgErr PrimitiveDDTFixup(void* first, void* second, void* result, DynamicDataFlags flags)
{
    const Waveforms a(first, flags & kFirstIsArray), b(second, flags & kSecondIsArray);
    const int32_t fewer = std::min(a.Count(), b.Count()), more = std::max(a.Count(), b.Count());
    if (flags & kCheckIntervals) {
        // Counts of 1 and 3 give three comparisons, 3 and 5 also three, and an empty operand none.
        for (int32_t i = 0; i < (fewer == 1 ? more : fewer); i++)
            if (!AreSameInterval(a.IntervalAt(i), b.IntervalAt(i)))
                return kIntervalMismatchErr;
        return kNoErr;
    }
    // An array with one element counts as a single waveform too.
    if (a.Count() != 1 || b.Count() <= 1)
        return kNoErr;
    const Waveforms to(result, flags & (kFirstIsArray | kSecondIsArray));
    const TDR type = Waveforms::Type();
    MgErr err = kNoErr;
    for (int32_t i = 0; i < std::min(to.Count(), b.Count()) && !err; i++)
        err = type.CopyDataConvert(type, b.At(i), to.At(i), 1);
    return err;
}
