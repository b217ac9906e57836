/*
 * Checks the table of messages and the choice of a protocol version. The first two tests read the
 * table through TSMessageName and gMsgProp; the last one runs once for each VersionCase and passes
 * the negotiated version on to the conversion.
 */
#include "remotecall/Messages.h"
#include <gtest/gtest.h>
#include <string>

TEST(Messages, AreKnownByTheirNumbers)
{
    EXPECT_EQ(kTSServerSaysHeaveno, 10);
    EXPECT_EQ(kTSPingSend, 32);
    EXPECT_EQ(kTSReleaseJQAppRef, 60);
    EXPECT_STREQ(TSMessageName(kTSObjAttrVectorSendForPlugInObject), "kTSObjAttrVectorSendForPlugInObject");
    EXPECT_STREQ(TSMessageName(kTSObjDoExternalMethodReturn), TSMessageName(kTSKQTypeCastObjReturn));
    // kTSMessages is the bound of the table and not a message, so it has no name.
    EXPECT_STREQ(TSMessageName(kTSMessages), "unknown");
}

TEST(Messages, RepliesTravelTheOtherWay)
{
    for (const TSMessageProp& message : gMsgProp)
        if (message.reply != kTSNoReply) {
            EXPECT_TRUE(message.flags & kTSToServer) << message.name;
            EXPECT_TRUE(gMsgProp[message.reply].flags & kTSToClient) << message.name;
        }
}

// The first two numbers go in, the other two must come out. A 0 means that no version was found.
struct VersionCase { uint32_t minimum, announced, negotiated, converted; };
class ProtocolVersion : public testing::TestWithParam<VersionCase> {};

TEST_P(ProtocolVersion, IsTheOlderOfTheTwo)
{
    const VersionCase& c = GetParam();
    const uint32_t negotiated = ServerVersionNegotiate(c.minimum, c.announced);
    EXPECT_EQ(negotiated, c.negotiated);
    EXPECT_EQ(ConvertProtocolVersionToJQVersionIfNeeded(negotiated), c.converted);
}

// A client that announces 0x90000000 gets 0x10018002, while a minimum of 4 or 0x20000000 gives 0.
// A negotiated version may still convert to 0, as 12 and 0x08504006 do.
INSTANTIATE_TEST_SUITE_P(Clients, ProtocolVersion, testing::Values(
    VersionCase{6, 0x10018002, 0x10018002, 0x10018002},
    VersionCase{6, 0x90000000, 0x10018002, 0x10018002},
    VersionCase{7, 7, 7, 0x08008000},
    VersionCase{5, 5, 5, 0x05002000},
    VersionCase{11, 11, 11, 0x08202000},
    VersionCase{4, 4, 0, 0},
    VersionCase{0x20000000, 0x20000000, 0, 0},
    VersionCase{12, 12, 12, 0},
    VersionCase{6, 0x08504006, 0x08504006, 0},
    VersionCase{6, 0x08504007, 0x08504007, 0x08504007}));
