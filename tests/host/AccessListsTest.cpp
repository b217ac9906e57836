#include "host/AccessLists.h"
#include "core/memory/AutoDeletor.h"
#include "support/Texts.h"
#include <gtest/gtest.h>
#include <vector>

class AccessList {
public:
    using Build = MgErr (*)(UHandle*, CPStrHandle);
    AccessList(const std::vector<const char*>& patterns, Build build = BuildAccessList)
    {
        AutoDSHandle<CPStrHandle> texts(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
        for (const char* pattern : patterns)
            EXPECT_EQ(CPStrInsert(texts, PText(pattern), 0x7FFFFFFF), kNoErr);
        EXPECT_EQ(build(m_list.Slot(), texts), kNoErr);
    }
    operator UHandle() const { return m_list; }

private:
    AutoDSHandle<UHandle> m_list;
};

static constexpr uint32_t Ip(uint32_t a, uint32_t b, uint32_t c, uint32_t d) { return a << 24 | b << 16 | c << 8 | d; }

struct HostCase {
    const char* name;
    std::vector<const char*> patterns;
    uint32_t ip;
    bool allowed;
};
class HostAccessLists : public testing::TestWithParam<HostCase> {};

TEST_P(HostAccessLists, LastPatternThatFitsDecides)
{
    EXPECT_EQ(TcpAccessCheck(AccessList(GetParam().patterns), GetParam().ip, true), GetParam().allowed);
}

INSTANTIATE_TEST_SUITE_P(Patterns, HostAccessLists, testing::Values(
    HostCase{"None", {}, Ip(10, 0, 0, 5), false},
    HostCase{"All", {"+*"}, Ip(10, 0, 0, 5), true},
    HostCase{"LaterRefusal", {"+*", "-10.0.0.*"}, Ip(10, 0, 0, 5), false},
    HostCase{"OutsideTheRefusal", {"+*", "-10.0.0.*"}, Ip(10, 0, 1, 5), true},
    HostCase{"LaterPermission", {"-10.0.0.*", "+*"}, Ip(10, 0, 0, 5), true},
    HostCase{"OneAddress", {"+10.1.2.3"}, Ip(10, 1, 2, 3), true},
    HostCase{"AnotherAddress", {"+10.1.2.3"}, Ip(10, 1, 2, 4), false},
    HostCase{"Control", {"c+10.1.*"}, Ip(10, 1, 9, 9), true},
    HostCase{"NoPrefix", {"10.1.2.3"}, Ip(10, 1, 2, 3), false},
    HostCase{"NumberTooLarge", {"+10.1.256.*"}, Ip(10, 1, 0, 3), false},
    HostCase{"FiveNumbers", {"+10.1.2.3.4"}, Ip(10, 1, 2, 3), false},
    HostCase{"StarInside", {"+10.*.2.3"}, Ip(10, 1, 2, 3), false},
    HostCase{"Nothing", {"+"}, Ip(10, 1, 2, 3), false},
    HostCase{"UnusableRefusalIsOnTheSafeSide", {"+*", "-10.1.2.300"}, Ip(10, 1, 2, 3), false}),
    [](const auto& info) { return info.param.name; });

TEST(HostAccessList, TellsWhoMayControl)
{
    const AccessList list({"+*", "c+10.1.*"});
    EXPECT_TRUE(TcpAccessHasCRight(list, Ip(10, 1, 0, 1), true));
    EXPECT_FALSE(TcpAccessHasCRight(list, Ip(10, 2, 0, 1), true));
}

struct UnitCase {
    const char* name;
    const char* pattern;
    bool allowed;
    uint32_t level;
};
class UnitAccessLists : public testing::TestWithParam<UnitCase> {};

TEST_P(UnitAccessLists, FindTheEntryOfAUnit)
{
    const AccessList list({GetParam().pattern}, BuildKQAccessList);
    const UnitAccessEntry* const entry = FindKQAccessEntry(list, PText("pump.kq"), PText("/c/plant/pump.kq"));
    EXPECT_EQ(entry && entry->kind & kAccessAllowed, GetParam().allowed);
    EXPECT_EQ(entry ? entry->level : 0, GetParam().level);
}

INSTANTIATE_TEST_SUITE_P(Patterns, UnitAccessLists, testing::Values(
    UnitCase{"All", "+*", true, 0},
    UnitCase{"Name", "5+pu*.kq", true, 5},
    UnitCase{"Path", "+/c/plant/*", true, 0},
    UnitCase{"OtherPath", "+/c/*", false, 0},
    UnitCase{"Refused", "7-pump.kq", false, 7},
    UnitCase{"BadCharacter", "+pump|.kq", false, 0},
    UnitCase{"NoSign", "pump.kq", false, 0}),
    [](const auto& info) { return info.param.name; });
