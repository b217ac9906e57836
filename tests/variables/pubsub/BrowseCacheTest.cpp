// Which information about items browsing gives, and how long it is remembered.
#include "variables/pubsub/WithServer.h"
#include <future>

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

using BrowseCache = WithServer;

// Checks what browsing tells about an item and how often the browser must list a folder for it.
// Ask sets how the browser behaves (it may hold a listing or break it off) and reads its counters,
// while the held clock decides when remembered items grow old. AskFor queries on a thread of its
// own, so a test can go on while a listing is held. The hold must be released before such a
// query's result is fetched.
std::future<bool> AskFor(const char* address)
{
    return std::async(std::launch::async, [=] {
        JQStatus status;
        uint32_t flags = 0;
        const std::unique_ptr<URL> url = createURL(std::string(address), status);
        return getBrowseAttributes(BrowsePlace(*url), &flags, nullptr, nullptr, status);
    });
}

TEST_F(BrowseCache, TellsWhatAnItemIs)
{
    uint32_t flags = 7, access = 7;
    TDR type;
    EXPECT_TRUE(GetAttributes("fq.var.wsq://rig/plant/FLOW", &flags, &access, &type));
    EXPECT_EQ(status.code(), 0);
    EXPECT_EQ(flags, kLeaf);
    EXPECT_EQ(access, kReadable | kWritable);
    EXPECT_EQ(type, GetfD());
    EXPECT_TRUE(GetAttributes("fq.var.wsq://rig/plant/pumps", nullptr, nullptr, &type));
    // A folder is found, but it has no type to give, so the status carries an error although the
    // call succeeds.
    EXPECT_EQ(status.code(), kNoValueYetErr);
    for (const auto& [address, code] : {std::pair("fq.var.wsq://rig/plant/hidden", MgErr(kBrowseFailedErr)), {"fq.var.wsq://rig/nowhere/flow", kBrowseFailedErr},
                                        {"fq.var.wsq://rig", kArgErr}}) {
        EXPECT_FALSE(GetAttributes(address, &flags)) << address;
        EXPECT_EQ(status.code(), code);
    }
}

TEST_F(BrowseCache, RemembersAFolderForTwoSeconds)
{
    const HeldClock clock;
    uint32_t flags = 0;
    EXPECT_TRUE(GetAttributes("fq.var.wsq://rig/plant/flow", &flags));
    EXPECT_TRUE(GetAttributes("fq.var.wsq://rig/plant/level", &flags));
    // At exactly 2000 ms the items still count as fresh. One more millisecond makes the next query
    // list the folder again.
    AdvanceClock(2000);
    EXPECT_TRUE(GetAttributes("fq.var.wsq://rig/plant/pumps", &flags));
    EXPECT_EQ(Listed("\\\\rig\\plant"), 1);
    // The root may have been listed several times by now, so the later check counts from here.
    const int32_t overTheRoot = Listed("\\\\");
    AdvanceClock(1);
    EXPECT_TRUE(GetAttributes("fq.var.wsq://rig/plant/flow", &flags));
    EXPECT_EQ(Listed("\\\\rig\\plant"), 2);
    EXPECT_EQ(Listed("\\\\"), overTheRoot + 1);  // the browser has forgotten the machine, too
    int32_t browsers = 0;
    Ask("BrowserCount", &browsers);
    EXPECT_EQ(browsers, 1);
}

// A machine may need longer for its answer than items are remembered. Still, it isn't asked again for each item.
TEST_F(BrowseCache, RemembersASlowFolderAsLong)
{
    const HeldClock clock;
    int32_t listed = 0;
    for (const char* const hold : {"BrowserHold", "BrowserHoldInside"}) {
        Ask(hold, "\\\\rig\\plant");
        auto first = AskFor("fq.var.wsq://rig/plant/flow");
        listed++;
        // The listing must have begun before the clock moves, or the 3000 ms wouldn't fall within
        // it.
        EXPECT_TRUE(ComesTrue([&] { return Listed("\\\\rig\\plant") == listed; }));
        AdvanceClock(3000);
        Ask(hold, "");
        EXPECT_TRUE(first.get());
        EXPECT_TRUE(AskFor("fq.var.wsq://rig/plant/level").get());
        EXPECT_EQ(Listed("\\\\rig\\plant"), listed) << hold;
        // Lets the items grow old, so that the next round has to list the folder once more.
        AdvanceClock(3000);
    }
}

TEST_F(BrowseCache, ForgetsAListingThatBrokeOff)
{
    uint32_t flags = 0;
    Ask("BrowserBreak", "\\\\rig\\plant");
    EXPECT_FALSE(GetAttributes("fq.var.wsq://rig/plant/pumps", &flags));
    EXPECT_EQ(status.code(), kBrowseFailedErr);
    Ask("BrowserBreak", "");
    // The clock hasn't been moved: a failed listing isn't remembered at all.
    EXPECT_TRUE(GetAttributes("fq.var.wsq://rig/plant/flow", &flags));
}

// A request for another folder doesn't wait for a slow one.
TEST_F(BrowseCache, ListsAFolderOnceForAll)
{
    Ask("BrowserHold", "\\\\rig\\plant");
    auto first = AskFor("fq.var.wsq://rig/plant/flow"), second = AskFor("fq.var.wsq://rig/plant/level"), missing = AskFor("fq.var.wsq://rig/plant/none");
    EXPECT_TRUE(ComesTrue([] { return Listed("\\\\rig\\plant") == 1; }));
    // Lies in the folder "pumps", so it is answered while "plant" is still held.
    EXPECT_TRUE(AskFor("fq.var.wsq://rig/plant/pumps/speed").get());
    Ask("BrowserHold", "");
    EXPECT_TRUE(first.get());
    EXPECT_TRUE(second.get());
    EXPECT_FALSE(missing.get());
    EXPECT_EQ(Listed("\\\\rig\\plant"), 1);
    int32_t browsers = 0;
    Ask("BrowserCount", &browsers);
    EXPECT_EQ(browsers, 1);
}

}  // namespace
