/*
 * Equal refnums match even unresolved; a null target matches nothing else.
 */
#include "server/refs/KQRef.h"

bool CompareKQRefs(uint32_t a, uint32_t b)
{
    const Gexon* const unit = a == b ? nullptr : TargetKQ(a);
    return a == b || (unit && unit == TargetKQ(b));
}
