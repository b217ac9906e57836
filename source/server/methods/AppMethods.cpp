// The methods of applications.
#include "core/DebugStream.h"
#include "server/CallFrame.h"
#include "server/members/OtherMembers.h"
#include "server/methods/AppMethodTable.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

static constexpr OtherMethods kOtherAppMethods[] = {
    {2000, 2004, kNoMethod}, {2010, 2010, kNoMethod}, {2012, 2013, kNoMethod}, {2014, 2014, kIgnored}, {2021, 2021, kNoMethod}, {2023, 2023, kNoMethod},
    {2027, 2027, kIgnored}, {2032, 2032, kNoMethod}, {2039, 2039, kIgnored}, {2055, 2055, kNoMethod}, {2063, 2063, kNoMethod},
    {2067, 2067, kIgnored}, {2076, 2077, kIgnored}, {2080, 2080, kIgnored}, {2081, 2082, kNoMethod}, {2084, 2084, kNoMethod},
    {2085, 2085, kIgnored}, {2093, 2094, kNoMethod}, {2095, 2096, kIgnored}, {2097, 2100, kNoService}, {2101, 2103, kIgnored},
    {2104, 2104, kNoMethod}, {2119, 2119, kNoMethod}, {2122, 2122, kNoMethod}, {2125, 2125, kNoMethod}, {2131, 2132, kIgnored},
    {2153, 2155, kNoMethod}, {2159, 2161, kNoMethod}, {2163, 2164, kNoService}, {2165, 2166, kNoMethod}, {2167, 2172, kNoService},
    {2173, 2173, kNoMethod}, {2174, 2177, kNoService}, {2185, 2185, kNoService}, {2190, 2191, kNoService}, {2193, 2194, kNoMethod},
    {2195, 2195, kIgnored}, {2199, 2200, kNoService}, {2201, 2202, kIgnored}, {2203, 2203, kNoMethod}, {2209, 2304, kNoMethod},
    {2306, 2306, kNoMethod}, {2311, 2312, kNoMethod}, {2318, 2318, kNoService}, {2320, 2323, kNoMethod}, {2328, 2328, kIgnored},
    {2338, 2339, kNoneOfThese}, {2349, 2349, kIgnored}, {2355, 2355, kIgnored}, {2357, 2357, kIgnored}, {2390, 2390, kNoService},
};
static_assert(AreInOrder(kOtherAppMethods));

AppMethod FindAppMethod(uint32_t method)
{
    const AppMethod* const row = FindRow({AppContextMethods(), AppDataMethods(), AppFileMethods()}, method);
    return row ? *row : OtherMethod<AppMethod>(kClassApplication, kOtherAppMethods, method);
}
