#include "platform/RtLog.h"
#include <gtest/gtest.h>
#include <memory>

using List = std::unique_ptr<RtLogList, void (*)(RtLogList*)>;
static List CopyAfter(uint32_t* end) { return List(RtLog_listCopy(end), RtLog_listDelete); }

TEST(RtLog, GivesWhatCameSinceTheLastTime)
{
    uint32_t end = 0;
    ASSERT_EQ(RtLog_listLog(2, -5, 41, "first", nullptr), 0);
    ASSERT_EQ(RtLog_listLog(0, 7, 41, nullptr, "there"), 0);
    const List both = CopyAfter(&end);
    ASSERT_EQ(RtLog_listMessageCount(both.get()), 2);
    EXPECT_EQ(RtLog_listStringCount(both.get()), 10u);
    EXPECT_EQ(RtLog_listMessage(both.get(), 0)->code, -5);
    EXPECT_STREQ(RtLog_listMessageInfo(both.get(), 0), "first");
    EXPECT_STREQ(RtLog_listMessageContext(both.get(), 1), "there");
    EXPECT_EQ(RtLog_listMessage(both.get(), 2), nullptr);

    EXPECT_EQ(RtLog_listMessageCount(CopyAfter(&end).get()), 0);
    ASSERT_EQ(RtLog_listLog(1, 8, 41, "", ""), 0);
    EXPECT_EQ(RtLog_countAfter(end), 1);
    EXPECT_EQ(RtLog_listMessageCount(CopyAfter(&end).get()), 1);
}

TEST(RtLog, LosesTheOldestEntries)
{
    for (uint32_t i = 0; i < kMostRtLogMessages + 3; i++)
        ASSERT_EQ(RtLog_listLog(0, int32_t(i), 1, "", ""), 0);
    uint32_t end = 0;
    const List list = CopyAfter(&end);
    EXPECT_EQ(RtLog_listMessageCount(list.get()), int32_t(kMostRtLogMessages));
    EXPECT_EQ(RtLog_listMessage(list.get(), 0)->code, 3);
    EXPECT_EQ(end, kMostRtLogMessages + 3);
    EXPECT_EQ(RtLog_countAfter(0), int32_t(kMostRtLogMessages));
}
