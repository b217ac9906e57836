#include "server/KQRef.h"

bool CompareKQRefs(uint32_t a, uint32_t b)
{
    const Gexon* const unit = a == b ? nullptr : TargetKQ(a);
    return a == b || (unit && unit == TargetKQ(b));
}

bool CompareJQAppRefs(uint32_t a, uint32_t b)
{
    if (a == b)
        return true;
    const AppRefCore *const first = ResolveJQAppRef(a), *const second = ResolveJQAppRef(b);
    return first && second && (first == second || first->Equal(second));
}
