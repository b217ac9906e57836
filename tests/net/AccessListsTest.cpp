#include "net/AccessLists.h"
#include "core/memory/MemoryManager.h"
#include "net/NCAddr.h"
#include "net/NetFixture.h"
#include "support/TempRoot.h"
#include "text/strings/PString.h"
#include <filesystem>
#include <fstream>
#include <utility>

namespace {

std::string P(const std::string& text) { return char(text.size()) + text; }

class Patterns {
public:
    Patterns(std::initializer_list<const char*> texts) : m_handle(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))))
    {
        for (const char* text : texts)
            EXPECT_EQ(CPStrInsert(m_handle, reinterpret_cast<ConstPStr>(P(text).data()), INT32_MAX), kNoErr);
    }
    ~Patterns() { DSDisposeHandle(m_handle); }
    CPStrHandle Get() const { return m_handle; }

private:
    CPStrHandle m_handle;
};

struct HostPattern {
    const char *name, *text;
    uint32_t flags, mask, address;
};
class HostPatterns : public testing::TestWithParam<HostPattern> {};

TEST_P(HostPatterns, AreRead)
{
    const HostPattern& c = GetParam();
    UHandle list = nullptr;
    ASSERT_EQ(BuildAccessList(&list, Patterns({c.text}).Get()), kNoErr);
    const auto& entry = *reinterpret_cast<const HostAccessEntry*>(*list + sizeof(int32_t));
    EXPECT_EQ(c.flags == kUnusableAccess ? entry.kind & kAccessKindMask : entry.kind, c.flags);
    if (c.flags != kUnusableAccess) {
        EXPECT_EQ(entry.mask, c.mask);
        EXPECT_EQ(entry.ip, c.address);
    }
    DSDisposeHandle(list);
}

INSTANTIATE_TEST_SUITE_P(
    All, HostPatterns,
    testing::Values(HostPattern{"Everybody", "c+*", 0x60002, 0, 0}, HostPattern{"Address", "+10.1.2.3", 0x20003, 0xFFFFFFFF, 0x0A010203},
                    HostPattern{"Addresses", "+10.1.*", 0x20005, 0xFFFF0000, 0x0A010000}, HostPattern{"Star", "-10.*", 5, 0xFF000000, 0x0A000000},
                    HostPattern{"Name", "-panel-2.example.org", 4, 0, 0}, HostPattern{"Domain", "+*.Example.org", 0x20006, 0, 0},
                    HostPattern{"TooLarge", "+10.1.2.256", 1, 0, 0}, HostPattern{"FiveNumbers", "+1.2.3.4.5", 1, 0, 0},
                    HostPattern{"StarAfterFour", "+1.2.3.4*", 1, 0, 0}, HostPattern{"NothingAfterDot", "+1.2.3.", 1, 0, 0},
                    HostPattern{"NoSign", "10.1.2.3", 1, 0, 0}, HostPattern{"Nothing", "", 1, 0, 0}, HostPattern{"OnlySign", "+", 1, 0, 0},
                    HostPattern{"EmptyLabel", "+a..b", 1, 0, 0}),
    [](const auto& info) { return info.param.name; });

class AccessListsTest : public NetTest {
protected:
    AccessListsTest() : NetTest("DNSLookupEnabled=False\n") {}
    ~AccessListsTest() override { (void)BuildAccessList(&m_list, nullptr); }
    UHandle m_list = nullptr;
};

TEST_F(AccessListsTest, TheLastEntryThatFitsDecides)
{
    EXPECT_FALSE(TcpAccessCheck(nullptr, 0x0A000005, false));
    ASSERT_EQ(BuildAccessList(&m_list, Patterns({"+*", "-10.0.0.*"}).Get()), kNoErr);
    EXPECT_FALSE(TcpAccessCheck(m_list, 0x0A000005, false));
    EXPECT_TRUE(TcpAccessCheck(m_list, 0x0A000105, false));
    ASSERT_EQ(BuildAccessList(&m_list, Patterns({"-10.0.0.*", "c+*"}).Get()), kNoErr);
    EXPECT_TRUE(TcpAccessCheck(m_list, 0x0A000005, false));
    EXPECT_TRUE(TcpAccessHasCRight(m_list, 0x0A000005, false));
}

TEST_F(AccessListsTest, UnknownNamesRefuseOnlyWhoIsStrict)
{
    ASSERT_EQ(BuildAccessList(&m_list, Patterns({"+*", "-nobody-knows-me"}).Get()), kNoErr);
    EXPECT_TRUE(TcpAccessCheck(m_list, 0x0A000005, false));
    EXPECT_FALSE(TcpAccessCheck(m_list, 0x0A000005, true));
}

// 10.0.0.9 claims a name that belongs to other addresses. Panel.example.org has two addresses.
TEST_F(AccessListsTest, NamesMustLeadBackToTheirAddress)
{
    const HostNames real = std::exchange(gHostNames, HostNames{
        [](uint32_t ip) -> std::string { return ip == 0x0A000001 || ip == 0x0A000002 || ip == 0x0A000009 ? "Panel.example.org" : ""; },
        [](const std::string& name) { return name == "panel.example.org" ? std::vector<uint32_t>{0x0A000001, 0x0A000002} : std::vector<uint32_t>(); }});
    for (const char* text : {"+*.example.org", "+panel.example.org"}) {
        ASSERT_EQ(BuildAccessList(&m_list, Patterns({text}).Get()), kNoErr);
        EXPECT_TRUE(TcpAccessCheck(m_list, 0x0A000001, true)) << text;
        EXPECT_TRUE(TcpAccessCheck(m_list, 0x0A000002, true)) << text;
        EXPECT_FALSE(TcpAccessCheck(m_list, 0x0A000009, true)) << text;
    }
    ASSERT_EQ(BuildAccessList(&m_list, Patterns({"+*", "-*.example.org"}).Get()), kNoErr);
    EXPECT_FALSE(TcpAccessCheck(m_list, 0x0A000002, false));
    EXPECT_FALSE(TcpAccessCheck(m_list, 0x0A000009, false));
    EXPECT_TRUE(TcpAccessCheck(m_list, 0x0A000007, false));
    gHostNames = real;
}

TEST_F(AccessListsTest, ThisMachineHasTwoAddresses)
{
    uint32_t own = 0;
    ASSERT_EQ(NCStrToIPs(nullptr, &own), kNoErr);
    ASSERT_EQ(BuildAccessList(&m_list, Patterns({"+127.0.0.1"}).Get()), kNoErr);
    EXPECT_TRUE(TcpAccessCheck(m_list, own, true));
    EXPECT_FALSE(TcpAccessCheck(m_list, 0x0A000005, true));
}

TEST_F(AccessListsTest, UnitsAreFoundByNameOrPath)
{
    ASSERT_EQ(BuildKQAccessList(&m_list, Patterns({"5+Pump*", "+/c/units/*", "-Pump secret", "+a|b", "7*"}).Get()), kNoErr);
    const auto find = [this](const char* name, const char* path = "") {
        const PathRef file(path, PathRef::kStringUnix);
        return FindKQAccessEntry(m_list, name, &file);
    };
    const UnitAccessEntry* const pump = find("Pump 1.kq");
    ASSERT_TRUE(pump);
    EXPECT_TRUE(pump->kind & kAccessAllowed);
    EXPECT_EQ(pump->level, 5u);
    const UnitAccessEntry* const secret = find("pump SECRET");
    ASSERT_TRUE(secret);
    EXPECT_FALSE(secret->kind & kAccessAllowed);
    EXPECT_FALSE(find("a|b"));
    EXPECT_FALSE(find("Valve.kq"));
    EXPECT_TRUE(find("Valve.kq", "/c/units/Valve.kq"));
}

// A unit's file can have its name in UTF-8, and a client ask for it in Windows-1252. So can the settings.
TEST_F(AccessListsTest, NamesFitInUtf8AndInWindows1252)
{
    for (const char* pattern : {"-gr??e*", "-gr\xF6\xDF" "e*", "-gr\xC3\xB6\xC3\x9F" "e*"}) {
        ASSERT_EQ(BuildKQAccessList(&m_list, Patterns({"+*", pattern}).Get()), kNoErr);
        for (const char* name : {"Gr\xF6\xDF" "e 1", "Gr\xC3\xB6\xC3\x9F" "e 1", "Gr\xF6\xC3\x9F" "e 1", "Gr\xC3\xB6\xC3\x9F" "e \xCE\xA9"})
            EXPECT_FALSE(FindKQAccessEntry(m_list, name, nullptr)->kind & kAccessAllowed) << pattern << name;
        EXPECT_TRUE(FindKQAccessEntry(m_list, "Gr\xF6", nullptr)->kind & kAccessAllowed);
    }
}

// The search for other names of a file takes time, so it stops after so many files.
TEST_F(AccessListsTest, FilesWithSeveralNamesAreLookedForAmongSoMany)
{
    const TempRoot root;
    const std::filesystem::path disk = root.HostPath() / "c";
    std::filesystem::create_directories(disk / "hidden/deep");
    std::ofstream(disk / "pump.kq") << "pump";
    std::filesystem::create_hard_link(disk / "pump.kq", disk / "valve.kq");
    ASSERT_EQ(BuildKQAccessList(&m_list, Patterns({"+*", "-/c/hidden/**"}).Get()), kNoErr);
    const auto isAllowed = [this](const char* path) {
        const PathRef file(path, PathRef::kStringUnix);
        return bool(FindKQAccessEntry(m_list, "pump.kq", &file)->kind & kAccessAllowed);
    };
    EXPECT_TRUE(isAllowed("/c/pump.kq"));
    for (int32_t i = 0; i < kMostNamesLookedAt; i++)
        std::ofstream(disk / "hidden/deep" / std::to_string(i));
    EXPECT_FALSE(isAllowed("/c/pump.kq"));
    std::filesystem::remove(disk / "valve.kq");
    EXPECT_TRUE(isAllowed("/c/pump.kq")) << "the file has no other name any more, so it must be allowed";
}

}  // namespace
