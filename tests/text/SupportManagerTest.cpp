#include "core/FloatingPointSupport.h"
#include "text/numbers/NumericSupport.h"
#include "text/SupportManager.h"
#include <cstdlib>
#include <gtest/gtest.h>

static PathRef* const kEmptyPath = reinterpret_cast<PathRef*>(16);
static PathRef* const kNotAPath = reinterpret_cast<PathRef*>(32);

static void InstallImports()
{
    gSupportImports.newEmptyPath = [](PathRef*) { return kEmptyPath; };
    gSupportImports.newNotAPath = [](PathRef*) { return kNotAPath; };
    gSupportImports.destroyPath = [](PathRef** path) { *path = nullptr; };
    gSupportImports.getSetting = [](uint32_t type, ConstPStr name, void* value) -> MgErr {
        EXPECT_EQ(type, MakeQuadChar("Bool"));
        EXPECT_TRUE(PStrEqual(name, reinterpret_cast<const uint8_t*>("\x12useLocaleDecimalPt")));
        *static_cast<int32_t*>(value) = 0;
        return kNoErr;
    };
}

static std::string Text(LStrHandle h) { return {reinterpret_cast<char*>(LHStrBuf(h)), size_t(LHStrLen(h))}; }

TEST(SupportManager, KeepsSharedValuesBetweenStartAndStop)
{
    EXPECT_EQ(SupportManagerService()->Init(), kMemErr);  // the component that makes paths is missing
    SupportManagerService()->Uninit();

    InstallImports();
    SetDecimalPoint(',');
    ASSERT_EQ(SupportManagerService()->Init(), kNoErr);
    EXPECT_EQ(GetDecimalPoint(), '.');
    EXPECT_EQ(Text(gCrgRtnChar) + Text(gLnFeedChar) + Text(gEOLChar) + Text(gTabChar), "\r\n\n\t");
    ASSERT_TRUE(gEmptyStrChar);
    EXPECT_EQ(LHStrLen(gEmptyStrChar), 0);
    EXPECT_EQ((*gNotATag)->name, gEmptyStrChar);
    EXPECT_EQ((*gNotATag)->count, 1);
    EXPECT_EQ(gEmptyPath, kEmptyPath);
    EXPECT_EQ(gNotAPath, kNotAPath);
    EXPECT_EQ(SupportManagerService()->Uninit(), kNoErr);
    EXPECT_FALSE(gCrgRtnChar || gLnFeedChar || gEOLChar || gTabChar || gEmptyStrChar || gNotATag || gEmptyPath);
}

TEST(SupportManager, TrimsPascalStrings)
{
    const struct { const char *text, *trimmed; } cases[] = {
        {" \tab \r", "ab"}, {"   ", ""}, {"", ""}, {"a b", "a b"}, {"\b\f\n\vx", "\vx"},
    };
    for (const auto& c : cases) {
        uint8_t text[256], trimmed[256];
        CToPStr(c.text, text);
        CToPStr(c.trimmed, trimmed);
        PStrTrimWhiteSpace(text);
        EXPECT_TRUE(PStrEqual(text, trimmed)) << c.text;
    }
}

TEST(SupportManager, KnowsConstantsByIndex)
{
    double x = 0;
    EXPECT_EQ(GetFPConstantByIndex(&x, 5, fX), 0);
    EXPECT_EQ(x, GetDTwoPi());
    EXPECT_EQ(GetFPConstantByIndex(&x, 2, fD), 0);
    EXPECT_EQ(x, GetENegInfinity());
    for (int32_t index : {-1, 6})
        EXPECT_EQ(GetFPConstantByIndex(&x, index, fD), 1);
    EXPECT_EQ(GetFPConstantByIndex(&x, 0, fS), 1);
    EXPECT_EQ(x, GetENegInfinity());
}

TEST(SupportManager, TakesTheUsersNameFromTheEnvironment)
{
    uint8_t name[256];
    setenv("USER", "ann", 1);
    GetUserName(name);
    EXPECT_TRUE(PStrEqual(name, reinterpret_cast<const uint8_t*>("\3ann")));
    unsetenv("USER");
    setenv("LOGNAME", std::string(300, 'b').c_str(), 1);
    GetUserName(name);
    EXPECT_EQ(*name, 255);
    unsetenv("LOGNAME");
    GetUserName(name);
    EXPECT_EQ(*name, 0);
}
