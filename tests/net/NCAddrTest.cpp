/*
 * Checks how host texts become IPv4 numbers, which addresses stand for this machine, how an
 * address is printed and when two are equal. Host texts go through PStrText and InPlace, which
 * build length-prefixed strings and pass them on without a copy. The fixtures turn name look-ups
 * off, so a plain name has to fail instead of being asked for.
 */
#include "NetFixture.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/PString.h"
#include <algorithm>

namespace {

// One leading byte holds the length, so a text may have at most 255 bytes: "10.0.1" becomes the
// byte 6 and six characters.
std::string PStrText(const std::string& text) { return char(text.size()) + text; }
// The result points into the argument and is valid only as long as that string lives. A temporary
// lasts until the end of the full expression, which is enough for a call's argument.
ConstPStr InPlace(const std::string& text) { return reinterpret_cast<ConstPStr>(text.data()); }

struct NameCase {
    const char *name, *host;
    MgErr err;
    uint32_t ip;
};
// Look-ups are off, so that no test waits for a name server.
class NumericTest : public NetTest, public testing::WithParamInterface<NameCase> {
protected:
    NumericTest() : NetTest("DNSLookupEnabled=False\n") {}
};

TEST_P(NumericTest, ReadsAddresses)
{
    const NameCase& c = GetParam();
    NCAddr addr;
    EXPECT_EQ(NCStrToAddr(InPlace(PStrText(c.host)), &addr), c.err);
    EXPECT_EQ(addr.ip, c.ip);
}

// Parts with leading zeros are decimal, not octal: "010" gives 10 (0x0A), and "09" is accepted.
INSTANTIATE_TEST_SUITE_P(Hosts, NumericTest,
                         testing::Values(NameCase{"Dotted", "10.1.2.3", kNoErr, 0x0A010203}, NameCase{"TooLarge", "10.0.0.300", kBadAddressErr, 0},
                                         NameCase{"WithZeros", "192.168.001.010", kNoErr, 0xC0A8010A}, NameCase{"WithZeros9", "010.0.0.09", kNoErr, 0x0A000009},
                                         NameCase{"ThreeParts", "10.0.1", kBadAddressErr, 0}, NameCase{"FiveParts", "1.2.3.4.5", kBadAddressErr, 0},
                                         NameCase{"LocalHost", "LOCALhost", kNoErr, 0x7F000001},
                                         NameCase{"LocalHostWithDot", "localhost.", kBadAddressErr, 0}, NameCase{"Name", "example", kBadAddressErr, 0}),
                         [](const auto& info) { return info.param.name; });

class AddressTest : public NetTest {
protected:
    AddressTest() : NetTest("DNSLookupEnabled=False\n") {}
};

TEST_F(AddressTest, NoHostIsThisMachineWithItsLoopbackLast)
{
    IPListHandle list = nullptr;
    ASSERT_EQ(NCStrToIPArray(nullptr, nullptr, &list), kNoErr);
    const IPList& found = **list;
    // Has to stop the test on an empty list, since count - 1 would wrap around below.
    ASSERT_GT(found.count, 0u);
    EXPECT_EQ(std::count(found.ips, found.ips + found.count, 0x7F000001u), 1);
    EXPECT_EQ(found.ips[found.count - 1], 0x7F000001u);
    uint32_t single = 0;
    EXPECT_EQ(NCStrToIPs(InPlace(""), &single), kNoErr);
    EXPECT_EQ(single, found.ips[0]);
    DSDisposeHandle(list);
    EXPECT_EQ(NCStrToIPArray(nullptr, nullptr, nullptr), kArgErr);
}

TEST_F(AddressTest, PrintsNumbers)
{
    uint8_t text[256];
    NCAddr addr{};
    addr.ip = 0xC0A80A01;
    EXPECT_EQ(NCAddrToStr(&addr, text, false), kNoErr);
    EXPECT_TRUE(PStrEqual(text, InPlace(PStrText("192.168.10.1"))));
    addr.kind = kInfraredAddr;
    EXPECT_EQ(NCAddrToStr(&addr, text, false), kArgErr);
}

TEST(NCAddrEqual, ComparesWhatTheKindHas)
{
    NCAddr a{}, b{};
    b.unused = 5;
    EXPECT_TRUE(NCAddrEqual(&a, &b));
    b.port = 1;
    EXPECT_FALSE(NCAddrEqual(&a, &b));
    a = b = {};
    a.kind = b.kind = kOtherAddr;
    a.other.texts[0] = "one";
    // A copy at another address, so equality has to come from the characters and not from the
    // pointers.
    const std::string same = "one";
    b.other.texts[0] = same.c_str();
    EXPECT_TRUE(NCAddrEqual(&a, &b));
    b.other.texts[1] = "two";
    EXPECT_FALSE(NCAddrEqual(&a, &b));
    // For a kind that the comparison doesn't know, even an address and itself count as different.
    a.kind = b.kind = NCAddrKind(3);
    EXPECT_FALSE(NCAddrEqual(&a, &a));
}

}  // namespace
