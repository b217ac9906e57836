#include "variables/feeds/FeedURL.h"
#include "variables/feeds/FeedModule.h"
#include <gtest/gtest.h>

struct URLCase {
    const char *url, *stripped;
    int32_t maxBytes, maxPackets;
    bool isBuffered, diagnostics, noBlock;
};

TEST(FeedURL, TakesItsOptionsOut)
{
    const URLCase cases[] = {
        {"mem:a", "mem:a", kMostFeedBytes, 1, false, false, false},
        {"mem:a?maxPackets=4&speed=2", "mem:a?speed=2", kMostFeedBytes, 4, true, false, false},
        {"mem:a?x=1&MAXBYTES=99&diag=True&y&noblock=true", "mem:a?x=1&y", 99, 1, true, true, true},
        {"mem:a?maxbytes=0&maxpackets=-1&diag=yes", "mem:a", kMostFeedBytes, 1, true, false, false},
        {"mem:a?maxpackets=99999999999&", "mem:a", kMostFeedBytes, 1, true, false, false},
        {"?", "", kMostFeedBytes, 1, false, false, false},
    };
    for (const URLCase& c : cases) {
        const FeedURL url = ParseFeedlinkURLOptions(c.url);
        EXPECT_EQ(url.stripped, c.stripped) << c.url;
        EXPECT_EQ(url.maxBytes, c.maxBytes) << c.url;
        EXPECT_EQ(url.maxPackets, c.maxPackets) << c.url;
        EXPECT_EQ(url.isBuffered, c.isBuffered) << c.url;
        EXPECT_EQ(url.diagnostics, c.diagnostics) << c.url;
        EXPECT_EQ(url.noBlock, c.noBlock) << c.url;
    }
}

TEST(FeedURL, NamesOfVariablesBecomeAddresses)
{
    EXPECT_EQ(NormalizeWSQName("flow"), "\\\\localhost\\Quormex\\flow");
    EXPECT_EQ(NormalizeWSQName("\\\\rig\\Quormex\\flow"), "\\\\rig\\Quormex\\flow");
    EXPECT_EQ(NormalizeWSQName("'broken"), "'broken");
}

TEST(FeedResults, KeepTheEnginesErrors)
{
    for (const MgErr err : {0, 1, 56, 66, 1143})
        EXPECT_EQ(FeedlinkHResultToMgErr(MgErrToFeedlinkHResult(err)), err);
    EXPECT_EQ(uint32_t(MgErrToFeedlinkHResult(66)), 0x800A4692u);
    EXPECT_EQ(FeedlinkHResultToMgErr(kNoMemoryResult), kMemErr);
    EXPECT_EQ(FeedlinkHResultToMgErr(kFailedResult), kFailureErr);
}
