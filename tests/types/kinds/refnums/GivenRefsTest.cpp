#include "types/kinds/refnums/GivenRefs.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include <gtest/gtest.h>

// A client can have one refnum sent to it in a value with thousands of types. Each look-up compares all types that are remembered.
TEST(GivenRefs, RememberOnlySomeTypesOfOneRefnum)
{
    const StartedTypes types;
    constexpr uint32_t kRefnum = 0x00300001, kOther = 0x00400002;
    const TDRQueueRefnum texts(GetStringTD(), nullptr), numbers(GetiL(), nullptr);
    GivenRefs given;
    given.Add(texts, kRefnum);
    given.Add(texts, kOther);
    EXPECT_TRUE(given.Has(texts, kRefnum));
    for (int32_t i = 0; i < 1000; i++)
        given.Add(TDRQueueRefnum(GetiL(), std::to_string(i).c_str()), kRefnum);
    EXPECT_TRUE(given.Has(numbers, kRefnum));
    EXPECT_FALSE(given.Has(texts, kRefnum)) << "the first type is still remembered after 1000 others";
    EXPECT_TRUE(given.Has(texts, kOther)) << "another refnum was forgotten";
}
