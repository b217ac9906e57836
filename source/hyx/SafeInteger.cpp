/*
 * Keeps the throw for SafeInteger's checks in one place, outside the header.
 */
#include "hyx/SafeInteger.h"
#include "hyx/Exception.h"

namespace fq::hyx {

void SafeInteger::ThrowOverflow(int32_t line) { throw exception::OutOfRange("fq/hyx/SafeInteger", line); }

}  // namespace fq::hyx
