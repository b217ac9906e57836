/*
 * Picks an error code from the dynamic type of a caught exception; null fails both casts and gets
 * the last code.
 */
#include "hyx/Exception.h"
#include "core/MgErr.h"
#include <new>

namespace fq::hyx {

int32_t ErrorCodeFromException(OrNull<const std::exception*> caught)
{
    if (auto* own = dynamic_cast<const exception::Exception*>(caught))
        return own->getErrorCode();
    return dynamic_cast<const std::bad_alloc*>(caught) ? kMemErr : int32_t(0x80004005);
}

}  // namespace fq::hyx
