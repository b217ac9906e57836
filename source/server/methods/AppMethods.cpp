// The methods of applications.
#include "core/DebugStream.h"
#include "server/CallFrame.h"
#include "server/methods/AppMethodTable.h"
#include "server/properties/Answers.h"
#include <algorithm>

constexpr MgErr kNoneOfTheseErr = 1072;

// Between 2005 and 2398, the others belong to systems in which programs are written.
static constexpr Answer kAnswers[] = {
    {2010, 2010, kUnknownMethodErr}, {2012, 2013, kUnknownMethodErr}, {2014, 2014, kNoErr}, {2021, 2021, kUnknownMethodErr},
    {2023, 2023, kUnknownMethodErr}, {2027, 2027, kNoErr}, {2032, 2032, kUnknownMethodErr}, {2039, 2039, kNoErr},
    {2055, 2055, kUnknownMethodErr}, {2063, 2063, kUnknownMethodErr}, {2067, 2067, kNoErr}, {2076, 2077, kNoErr}, {2080, 2080, kNoErr},
    {2081, 2082, kUnknownMethodErr}, {2084, 2084, kUnknownMethodErr}, {2085, 2085, kNoErr}, {2093, 2094, kUnknownMethodErr},
    {2095, 2096, kNoErr}, {2097, 2100, kNotSupportedErr}, {2101, 2103, kNoErr}, {2104, 2104, kUnknownMethodErr},
    {2119, 2119, kUnknownMethodErr}, {2122, 2122, kUnknownMethodErr}, {2125, 2125, kUnknownMethodErr}, {2131, 2132, kNoErr},
    {2153, 2155, kUnknownMethodErr}, {2159, 2161, kUnknownMethodErr}, {2163, 2164, kNotSupportedErr}, {2165, 2166, kUnknownMethodErr},
    {2167, 2172, kNotSupportedErr}, {2173, 2173, kUnknownMethodErr}, {2174, 2177, kNotSupportedErr}, {2185, 2185, kNotSupportedErr},
    {2190, 2191, kNotSupportedErr}, {2193, 2194, kUnknownMethodErr}, {2195, 2195, kNoErr}, {2199, 2200, kNotSupportedErr},
    {2201, 2202, kNoErr}, {2203, 2203, kUnknownMethodErr}, {2209, 2304, kUnknownMethodErr}, {2306, 2306, kUnknownMethodErr},
    {2311, 2312, kUnknownMethodErr}, {2318, 2318, kNotSupportedErr}, {2320, 2323, kUnknownMethodErr}, {2328, 2328, kNoErr},
    {2338, 2339, kNoneOfTheseErr}, {2349, 2349, kNoErr}, {2355, 2355, kNoErr}, {2357, 2357, kNoErr}, {2390, 2390, kNotSupportedErr},
};
static_assert(AreInOrder(kAnswers));

static const AppMethod* FindMethod(int32_t id)
{
    for (const auto& table : {AppContextMethods(), AppDataMethods(), AppFileMethods()})
        if (const auto found = std::ranges::lower_bound(table, id, {}, &AppMethod::id); found != table.end() && found->id == id)
            return &*found;
    return nullptr;
}

MgErr ThisApp::AppDoMethodImplementation(int32_t id, int32_t count, JQObjParamRec* parameters, const PropMethOptions& options, PStr errorText,
                                         MethAsyncRef** async, const ConnInfo*)
{
    const CallFrame frame(errorText, async);
    if (const AppMethod* const method = FindMethod(id))
        return method->call(AppMethodCall(*this, count, parameters, options.Has(PropMethOptions::kLocalCaller), errorText, async));
    const MgErr err = AnswerFor(kAnswers, id, 2005 <= id && id <= 2398 ? kNotInThisSystemErr : kUnknownMethodErr);
    if (err == kUnknownMethodErr)
        DBG_REPORT(kDPrintf, "AppDoMethod: bad selector: " << id);
    return err;
}
