#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/core/descriptors/TDCompare.h"

void TDAutoRefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRAutoRefnum, TDWAutoRefnum>(this, visitor); }
void TDEventRegRefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDREventRegRefnum, TDWEventRegRefnum>(this, visitor); }
void TDCallbackRefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRCallbackRefnum, TDWCallbackRefnum>(this, visitor); }

// Compares the identities of two refnums. `flags` are those of DAZuCmp.
static uint32_t CmpDAZus(const TDRefnumImp& a, const TDRefnumImp& b, bool anyObject, int32_t flags)
{
    if (!a.GetDAZu() || !b.GetDAZu())
        return kDiffType;
    return anyObject || a.GetDAZu() == b.GetDAZu() ? 0 : DAZuCmp(a.GetDAZu().Get(), b.GetDAZu().Get(), flags);
}

uint32_t TDAutoRefnumImp::RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const { return CmpDAZus(*this, *other, flags & kCmpAnyObject, 0); }

uint32_t TDEventRegRefnumImp::RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const
{
    return CmpDAZus(*this, *other, flags & kCmpAnyObject, flags & kCmpInnerLabels ? kCmpAnyTypedef : 0);
}
