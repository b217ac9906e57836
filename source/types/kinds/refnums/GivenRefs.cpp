#include "types/kinds/refnums/GivenRefs.h"
#include "core/lists/CookieJar.h"
#include "types/core/descriptors/TDCompare.h"
#include <algorithm>

static uint32_t PlaceOf(uint32_t refnum) { return refnum % kMaxCookies; }

// Whoever had the place before has gone: so there are never more of them than were open at one time.
void GivenRefs::Add(const TDR& type, uint32_t refnum)
{
    const auto [first, last] = m_given.equal_range(PlaceOf(refnum));
    const auto known = std::find_if(first, last, [&](const auto& each) { return each.second.type == type; });
    if (known == last)
        m_given.insert({PlaceOf(refnum), {refnum, type}});
    else
        known->second.refnum = refnum;
}

// A control is an object, too.
static bool IsA(const TDR& given, const TDR& wanted)
{
    return wanted.IsJQObjRef() ? !(wanted.CmpTD(given, kCmpAnyTypedef | kCmpConvertible) & ~(kDiffSlight | kDiffConvert))
                               : !(wanted.CmpTD(given, kCmpAnyTypedef) & ~kDiffSlight);
}

bool GivenRefs::Has(const TDR& type, uint32_t refnum) const
{
    const auto [first, last] = m_given.equal_range(PlaceOf(refnum));
    return std::any_of(first, last, [&](const auto& each) { return each.second.refnum == refnum && IsA(each.second.type, type); });
}
