#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/core/descriptors/TDCompare.h"

void TDJQObjRefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRJQObjRefnum, TDWJQObjRefnum>(this, visitor); }

bool TDJQObjRefnumImp::IsRecursiveType() const { return GetDAZu() && static_cast<const TDJQObjDAZuImp&>(*GetDAZu()).IsRecursiveType(); }

uint32_t TDJQObjRefnumImp::RefnumCmpTD(const TDRefnumImp* other, int32_t flags) const
{
    constexpr int32_t kCmpConvertible = 0x2000, kCmpAnyObject = 0x40000000;
    constexpr uint32_t kDiffSmaller = 0x2;
    if (!GetDAZu() || !other->GetDAZu())
        return kDiffType;
    if (GetDAZu() == other->GetDAZu() || (flags & kCmpAnyObject))
        return 0;
    const uint32_t result = CompareOMIds(GetDAZu().Get(), other->GetDAZu().Get(), flags & (kCmpNoTypedefs | kCmpConvertible), false);
    return flags & kCmpNoTypedefs ? result & ~kDiffSmaller : result;
}
