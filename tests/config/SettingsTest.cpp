/*
 * Checks that settings have their defaults without a file, take values from the preference text by
 * name or by number, influence each other, and disappear from the file once they are defaults
 * again. The Settings class starts the services with a given text, reads the settings and disposes
 * of them at the end of its scope, so that a test can go through several files in turn. The last
 * test is separate and converts 64-bit masks to an older 32-bit form.
 */
#include "config/Settings.h"
#include "config/KQDocMods.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"

namespace {

class Settings {
public:
    explicit Settings(const std::string& text = "") : m_services(text) { EXPECT_EQ(ReadSettings(), kNoErr); }
    ~Settings() { DisposeSettings(); }

private:
    // Being a member, it is ready before the constructor body reads the settings, and it is still
    // there when the destructor body disposes of them.
    SettingsServices m_services;
};

std::string Rules(CPStrHandle rules)
{
    std::string text;
    for (int32_t i = 0; i < (*rules)->count; i++) {
        ConstPStr rule = CPStrIndex(rules, i);
        // The first byte of a rule is its length: 2, '+', '*' gives "+*;".
        text.append(rule + 1, rule + 1 + rule[0]).append(";");
    }
    return text;
}

}  // namespace

TEST(Settings, KeepTheirDefaultsWithoutAFile)
{
    Settings settings;
    EXPECT_TRUE(GetSetting("sourceOnlyEnabled"));
    EXPECT_EQ(GetSetting(329), 10000);
    EXPECT_EQ(GetSetting(106), 0xFFFF00);
    EXPECT_TRUE(IsSkippedSourceControlFolder(".svn"));
    EXPECT_FALSE(IsSkippedSourceControlFolder(".git"));
    EXPECT_EQ(Rules(GetAccessSetting(233)->rules), "+*;");
    EXPECT_EQ(GetApplicationPathSetting(235)->Depth(), 0);
}

TEST(Settings, AreReadByNameAndByNumber)
{
    Settings settings("sourceOnlyEnabled=False\nserver.tcp.pingDelay=-1\ntoken424=7\nskipSCCFolders=\".git\"\nskipSVNFolders=False\n"
                      "RTTarget.TcpAccess=\"-10.0.0.1;+*\"\nRTTarget.ApplicationPath=/c/a.kq\n");
    EXPECT_FALSE(GetSetting("sourceOnlyEnabled"));
    EXPECT_EQ(GetSetting(329), -1);
    // The key in the file is "token" followed by the number.
    EXPECT_EQ(GetSetting(*SettingId::ByNumber(424)), 7);
    EXPECT_TRUE(IsSkippedSourceControlFolder(".git"));
    EXPECT_FALSE(IsSkippedSourceControlFolder(".svn"));
    EXPECT_EQ(Rules(GetAccessSetting(233)->rules), "-10.0.0.1;+*;");
    // The text replaces the rules in use, while the default rules are kept beside them.
    EXPECT_EQ(Rules(GetAccessSetting(233)->defaultRules), "+*;");
    EXPECT_EQ(GetApplicationPathSetting(235)->Name(), "a.kq");
}

TEST(Settings, FollowEachOther)
{
    {
        Settings settings("token29=True\nhonorOffScreenSettings=False\ntoken187=False\nasynchWiresEnabled=True\n");
        // False although its own line says True: other settings in the text can overrule it.
        EXPECT_FALSE(GetSetting(29));
        EXPECT_FALSE(GetSetting(187));
        EXPECT_EQ(GetSetting("asynchWiresEnabled"), 1);
    }
    // The block above has ended, so the first settings are disposed of before these are read.
    // GetSetting takes no object, so two at a time would share their values.
    Settings settings("asynchWiresEnabled=0\n");
    EXPECT_EQ(GetSetting("asynchWiresEnabled"), 0);
}

TEST(Settings, LeaveNoTraceWhenTheyAreDefaultsAgain)
{
    Settings settings;
    SetSetting(348, true);
    EXPECT_EQ(SaveSetting(348), kNoErr);
    EXPECT_NE(GetPrefs().find("token348=True"), std::string::npos) << GetPrefs();
    // Back at its default, the setting loses its line on saving instead of getting token348=False.
    SetSetting(348, false);
    EXPECT_EQ(SaveSetting(348), kNoErr);
    EXPECT_EQ(GetPrefs().find("token348"), std::string::npos) << GetPrefs();
}

TEST(KQDocMods, HaveAnOlderForm)
{
    struct Case {
        uint64_t mods;
        uint32_t old;
    };
    // A mask that isn't zero gets bit 28. Bits 0 and 5 keep their places, bit 63 moves to bit 27,
    // and bits 27 and 40 both become bit 8. So 1 << 63 | 1 << 5 gives 0x10000000 + 0x08000000 +
    // 0x20 = 0x18000020.
    for (const Case& c : {Case{0, 0}, Case{1, 0x10000001}, Case{1ull << 63, 0x18000000}, Case{1ull << 40, 0x10000100},
                          Case{1ull << 63 | 1 << 5, 0x18000020}, Case{1 << 27, 0x10000100}})
        EXPECT_EQ(ConvertToOldStyleKQDocMod(c.mods), c.old) << c.mods;
    // Covers bits 27 to 63, so 1 << 27 above is the lowest bit in it.
    EXPECT_EQ(kNewKQDocModsMask, 0xFFFFFFFFF8000000);
}
