#include "types/kinds/refnums/GivenRefs.h"
#include "core/lists/CookieJar.h"
#include "types/core/descriptors/TDCompare.h"
#include <algorithm>

static uint32_t PlaceOf(uint32_t refnum) { return refnum % kMaxCookies; }

// Notes that `receiver` was given this refnum. It replaces an older refnum with the same place, which has been closed. So the
// table never has more entries than refnums were open at one time. A program gives a refnum with a few types. A client could make it
// thousands, so the oldest ones are forgotten.
void GivenRefs::Add(const TDR& type, uint32_t refnum, uint32_t receiver)
{
    constexpr ptrdiff_t kMostTypes = 256;
    const auto [first, last] = m_given.equal_range(PlaceOf(refnum));
    auto known = std::find_if(first, last, [&](const auto& each) { return each.second.type == type; });
    if (known == last) {
        known = m_given.insert({PlaceOf(refnum), {refnum, type, {}}});
        if (std::distance(first, last) > kMostTypes)
            m_given.erase(first);
    }
    Given& given = known->second;
    if (given.refnum != refnum)
        given.receivers.clear();
    given.refnum = refnum;
    if (std::ranges::find(given.receivers, receiver) == given.receivers.end())
        given.receivers.push_back(receiver);
}

// Returns true if the given type can be used as the wanted one. A control is also an object.
static bool IsA(const TDR& given, const TDR& wanted)
{
    return wanted.IsJQObjRef() ? !(wanted.CmpTD(given, kCmpAnyTypedef | kCmpConvertible) & ~(kDiffSlight | kDiffConvert))
                               : !(wanted.CmpTD(given, kCmpAnyTypedef) & ~kDiffSlight);
}

bool GivenRefs::Has(const TDR& type, uint32_t refnum, uint32_t receiver) const
{
    const auto [first, last] = m_given.equal_range(PlaceOf(refnum));
    return std::any_of(first, last, [&](const auto& each) {
        const Given& given = each.second;
        return given.refnum == refnum && std::ranges::find(given.receivers, receiver) != given.receivers.end() && IsA(given.type, type);
    });
}
