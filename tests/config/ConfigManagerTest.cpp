/*
 * Tests the calls that read, write and remove settings, from the text in the preference file to
 * the typed value and back. Most cases put a file in place with PutPrefs, go through the Cfg
 * functions or the manager, and compare the file's exact text with GetPrefs, so that line ends and
 * blank lines count too. Values can also live in memory only, and several cases check which of the
 * two places wins. The last test starts and stops the services by itself and therefore doesn't use
 * the fixture.
 */
#include "ConfigServices.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "support/FailingFiles.h"
#include "support/Texts.h"
#include "text/strings/CPStr.h"
#include "text/strings/StringUtils.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class ConfigManagerTest : public ConfigServices {
protected:
    // Returns the error and the value. Error 20 means "not set".
    static std::pair<MgErr, int32_t> ReadI32(const char* name)
    {
        // Starts at -1 to show that a failed read leaves the caller's variable alone: the error
        // cases expect {error, -1}.
        int32_t value = -1;
        const MgErr err = CfgGetDefault(kCfgI32, name, &value);
        return {err, value};
    }

    // As a member it is made before SetUp starts the services and destroyed after TearDown has
    // stopped them.
    DebugLines m_lines;
};
using Result = std::pair<MgErr, int32_t>;

TEST_F(ConfigManagerTest, ReadsWhatPeopleWrote)
{
    // Covers the forms a person may use: single or double quotes around the value, and a colon
    // with blanks in place of the equals sign. Names are matched without regard to case or outer
    // blanks, so " PLAIN\t" finds plain.
    PutPrefs("; rig 3\n[jqrt]\nplain=42\nquoted='42'\ndouble=\"42\"\nRTTarget.Port : 3\nbad=abc\nempty=\n[other]\nelsewhere=1\n");
    EXPECT_EQ(ReadI32("plain"), Result(0, 42));
    EXPECT_EQ(ReadI32(" PLAIN\t"), Result(0, 42));
    EXPECT_EQ(ReadI32("quoted"), Result(0, 42));
    EXPECT_EQ(ReadI32("double"), Result(0, 42));
    EXPECT_EQ(ReadI32("RTTarget.Port"), Result(0, 3));
    // An entry with nothing behind the equals sign counts as not set, just like a missing key or a
    // key of another section. None of them is worth a debug line.
    for (const char* name : {"missing", "empty", "elsewhere"})
        EXPECT_EQ(ReadI32(name), Result(kConfigNotSetErr, -1));
    EXPECT_THAT(m_lines.Take(), IsEmpty());
    // A text that isn't a number has an error of its own, so a caller can tell it from a missing
    // key. The second read returns that error again, without a second line.
    EXPECT_EQ(ReadI32("bad"), Result(kConfigBadTextErr, -1));
    EXPECT_EQ(ReadI32("bad"), Result(kConfigBadTextErr, -1));
    EXPECT_THAT(m_lines.Take(), ElementsAre(DebugLine{kDWarn, "The setting bad is \"abc\", and has no effect: it has to be a whole number"})) << "reported once";
}

TEST_F(ConfigManagerTest, LetsNobodyInWhereTheRulesAreEmpty)
{
    // An entry that is present but empty means "no rules", whether quoted or not. It must not fall
    // back to the default, which is for a missing entry only.
    PutPrefs("[jqrt]\nempty=\nquoted=\"\"\nset=+10.0.0.1\n");
    const struct {
        const char* name;
        std::vector<std::string> rules;
    } cases[] = {{"empty", {}}, {"quoted", {}}, {"set", {"+10.0.0.1"}}, {"missing", {"+*"}}};
    for (const auto& c : cases) {
        // Four zero bytes make an empty CPStr, because its count comes first.
        AutoDSHandle<CPStrHandle> rules(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
        // The list starts with "+*" in each round, so its absence afterwards proves that the call
        // replaced the list. Only "missing" ends with "+*".
        ASSERT_EQ(CPStrInsert(rules, PText("+*"), 0), kNoErr);
        CfgGetAccessRules(GetConfigManager(), c.name, rules, kOnlyThisMachine);
        EXPECT_EQ(CPStrTexts(rules), c.rules) << c.name;
    }
}

// Some tools keep lines short: they split a long text, and put quotes around each piece.
TEST_F(ConfigManagerTest, ReadsTextsThatWereSplit)
{
    // Each piece loses its own outer quotes before the pieces are joined: "rig 3 ", "in hall " and
    // "B" give rig 3 in hall B, with the blanks at the ends of pieces kept.
    PutPrefs("[jqrt]\nname Line0001=\"rig 3 \"\nname Line0002=\"in hall \"\nname Line0003=\"B\"\nnext=1\n"
             "tools Line0001=\"\"/c/my tools/a\" \"\ntools Line0002=\"\"/c/b\"\"\n");
    std::string text;
    EXPECT_EQ(CfgGetDefault(kCfgStdString, "name", &text), kNoErr);
    EXPECT_EQ(text, "rig 3 in hall B");
    // The joined text itself begins and ends with a quote. Removing outer quotes once more after
    // the joining would damage it.
    EXPECT_EQ(CfgGetDefault(kCfgStdString, "tools", &text), kNoErr);
    EXPECT_EQ(text, "\"/c/my tools/a\" \"/c/b\"") << "quotes inside the value must be kept";
    const int32_t value = 2;
    // Writing one key writes the whole file again. The split entries that weren't touched come out
    // as single quoted lines, and LF becomes CRLF.
    EXPECT_EQ(CfgWrite(kCfgI32, "next", &value), kNoErr);
    EXPECT_EQ(GetPrefs(), "[jqrt]\r\nname=\"rig 3 in hall B\"\r\nnext=2\r\ntools=\"\"/c/my tools/a\" \"/c/b\"\"\r\n");
}

TEST_F(ConfigManagerTest, WhatCouldNotBeSavedNeverComesLater)
{
    const int32_t value = 5;
    // With no room on the disk the write fails. If the manager kept the value in its copy of the
    // file, the next successful write would save "failed" along with "next".
    FileFaults::LimitDisk(0);
    EXPECT_EQ(CfgWrite(kCfgI32, "failed", &value), kDiskFullErr);
    FileFaults::Stop();
    EXPECT_EQ(CfgWrite(kCfgI32, "next", &value), kNoErr);
    EXPECT_EQ(GetPrefs(), "[jqrt]\r\nnext=5\r\n\r\n");
}

TEST_F(ConfigManagerTest, WhatCannotBeSavedStaysAsItWas)
{
    const int32_t before = 1, after = 2;
    // The last argument, true, keeps the value in memory only. The same key is then written to the
    // file, so both ways have been used before the disk fills up.
    EXPECT_EQ(GetConfigManager()->Write(kCfgI32, "number", &before, true), kNoErr);
    EXPECT_EQ(CfgWrite(kCfgI32, "number", &before), kNoErr);
    FileFaults::LimitDisk(0);
    // Neither a failed write nor a failed removal may change what is read: the value is still 1
    // afterwards, not 2 and not missing.
    EXPECT_EQ(CfgWrite(kCfgI32, "number", &after), kDiskFullErr);
    EXPECT_EQ(CfgRemove(kCfgI32, "number"), kDiskFullErr);
    FileFaults::Stop();
    EXPECT_EQ(ReadI32("number"), Result(0, 1));
    // The failures leave the key marked as unsaved. The next write that reaches the file clears
    // the mark.
    EXPECT_TRUE(GetConfigManager()->IsUnsaved("number"));
    EXPECT_EQ(CfgWrite(kCfgI32, "number", &after), kNoErr);
    EXPECT_FALSE(GetConfigManager()->IsUnsaved("number"));
}

// Each text that was written is read unchanged, by the manager that wrote it and by one that loads the file.
TEST_F(ConfigManagerTest, KeepsEveryTextAcrossAReload)
{
    Path file = nullptr;
    ASSERT_EQ(CfgGetPrefFilePath(&file), kNoErr);
    // These texts could be mistaken for something else in the file: outer blanks, quotes, the
    // start of a comment or a section, a separator, and bytes outside plain text.
    for (const std::string text : {"", "  in blanks\t ", "\"quoted\"", "'single'", "\"", "''", "a\"b", ";x", "[y]", "k=v", "\xE4\x01"}) {
        EXPECT_EQ(CfgWrite(kCfgStdString, "text", &text), kNoErr);
        std::string same = "?", reloaded = "?";
        EXPECT_EQ(CfgGetDefault(kCfgStdString, "text", &same), kNoErr);
        // A PStr starts with its length, here 4 for "text".
        EXPECT_EQ(CfgGetDefaultFrom(file, kCfgStdString, reinterpret_cast<ConstPStr>("\4text"), &reloaded), kNoErr);
        EXPECT_EQ(same, text);
        EXPECT_EQ(reloaded, text);
    }
    FDestroyPath(&file);

    // Written as it is, the line break would end the value, and the rest would be read as a second
    // key. The write is refused as a whole, and the read below shows that no such key came into
    // being.
    const std::string attack = "1\r\nRTTarget.LaunchAppAtBoot=True";
    EXPECT_EQ(CfgWrite(kCfgStdString, "text", &attack), kArgErr);
    EXPECT_EQ(ReadI32("RTTarget.LaunchAppAtBoot"), Result(kConfigNotSetErr, -1));
}

TEST_F(ConfigManagerTest, ChangesOnlyItsOwnLine)
{
    PutPrefs("; rig 3\r\n[jqrt]\r\n; keep me\r\na=1\r\nunknown key=?\r\n\r\n[tool]\r\nb=2\r\n");
    const int32_t value = 7;
    EXPECT_EQ(CfgWrite(kCfgI32, "a", &value), kNoErr);
    EXPECT_EQ(CfgWrite(kCfgI32, "new", &value), kNoErr);
    // The new key goes behind the last entry of its section, before the blank line that parts it
    // from [tool].
    EXPECT_EQ(GetPrefs(), "; rig 3\r\n[jqrt]\r\n; keep me\r\na=7\r\nunknown key=?\r\nnew=7\r\n\r\n[tool]\r\nb=2\r\n");
    EXPECT_EQ(CfgRemove(kCfgI32, "a"), kNoErr);
    // Removing a key that is already gone is a success too.
    EXPECT_EQ(CfgRemove(kCfgI32, "a"), kNoErr);
    EXPECT_EQ(GetPrefs(), "; rig 3\r\n[jqrt]\r\n; keep me\r\nunknown key=?\r\nnew=7\r\n\r\n[tool]\r\nb=2\r\n");
}

TEST_F(ConfigManagerTest, TokensInMemoryHideTheFile)
{
    ConfigManager& manager = *GetConfigManager();
    int32_t value = 1;
    EXPECT_EQ(CfgWrite(kCfgI32, "token", &value), kNoErr);
    value = 2;
    EXPECT_EQ(manager.Write(kCfgI32, "token", &value, true), kNoErr);
    EXPECT_EQ(ReadI32("token"), Result(0, 2));
    // The file still has 1: the value in memory hides it without changing it.
    EXPECT_EQ(GetPrefs(), "[jqrt]\r\ntoken=1\r\n\r\n");

    LStrArrayHandle names = nullptr, values = nullptr;
    uint32_t count = 0;
    EXPECT_EQ(manager.GetInMemoryConfigList(&names, &values, &count), kNoErr);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(StdStringFromLStr((*names)->elements[0]), "token");
    // The list gives values in their text form, so the number 2 comes back as "2".
    EXPECT_EQ(StdStringFromLStr((*values)->elements[0]), "2");
    EXPECT_EQ(LStrArrayResize(&names, 0), kNoErr);
    EXPECT_EQ(LStrArrayResize(&values, 0), kNoErr);

    EXPECT_THAT(m_lines.Take(), IsEmpty());
    value = 3;
    // Writing to the file must win over the token in memory: 3 is read from now on, not the 2 from
    // before. It is allowed, but leaves a debug line.
    EXPECT_EQ(CfgWrite(kCfgI32, "token", &value), kNoErr);
    EXPECT_EQ(ReadI32("token"), Result(0, 3));
    EXPECT_EQ(GetPrefs(), "[jqrt]\r\ntoken=3\r\n\r\n");
    // With nothing left in memory under this name, the read falls through to the file.
    EXPECT_EQ(manager.Remove(kCfgI32, "token", true), kNoErr);
    EXPECT_EQ(ReadI32("token"), Result(0, 3));
    EXPECT_EQ(manager.Write(kCfgI32, "token", &value, true), kNoErr);
    // Removing the key from the file takes the token out of memory as well. Otherwise the next
    // read would still find 3.
    EXPECT_EQ(CfgRemove(kCfgI32, "token"), kNoErr);
    EXPECT_EQ(ReadI32("token"), Result(kConfigNotSetErr, -1));
    EXPECT_THAT(m_lines.Take(),
                ElementsAre(DebugLine{kDPrintf, "In Memory Config Token (token) is now asked to persist in file! Not recommended."},
                            DebugLine{kDPrintf, "In Memory Config Token (token) is now asked to be removed from file! Not recommended."}));
}

TEST_F(ConfigManagerTest, RefusesBadArguments)
{
    int32_t value = 5;
    // The casts pick the overload, since a bare nullptr would fit both kinds of name.
    EXPECT_EQ(CfgGetDefault(kCfgI32, static_cast<const char*>(nullptr), &value), kArgErr);
    EXPECT_EQ(CfgGetDefault(kCfgI32, static_cast<ConstPStr>(nullptr), &value), kArgErr);
    EXPECT_EQ(CfgGetDefault(kCfgI32, "x", nullptr), kArgErr);
    // A name of blanks is empty once it is trimmed, and is refused like "".
    EXPECT_EQ(ReadI32(" \t"), Result(kArgErr, -1));
    EXPECT_EQ(CfgWrite(kCfgI32, "", &value), kArgErr);
    EXPECT_EQ(CfgWrite(kCfgI32, "x", nullptr), kArgErr);
    EXPECT_EQ(CfgRemove(kCfgI32, " "), kArgErr);
    EXPECT_EQ(CfgGetPrefFilePath(nullptr), kArgErr);
    EXPECT_EQ(GetConfigManager()->GetHostPrefsSection(nullptr), kArgErr);
    EXPECT_THAT(m_lines.Take(), IsEmpty());

    const QuadChar unknown = MakeQuadChar("Xyz ");
    PutPrefs("[jqrt]\nx=1\n");
    EXPECT_EQ(CfgWrite(unknown, "x", &value), kConfigNoTypeErr);
    EXPECT_EQ(CfgGetDefault(unknown, "x", &value), kConfigNoTypeErr);
    const DebugLine line{kDWarnInternal, "Unknown config type 'Xyz '."};
    // Unlike a bad text in the file, an unknown type is reported on each call: two calls, two
    // lines.
    EXPECT_THAT(m_lines.Take(), ElementsAre(line, line));
}

TEST_F(ConfigManagerTest, ReadsOtherFilesAndSections)
{
    PutPrefs("[jqrt]\nx=1\n[lib]\nx=2\n");
    // Changes the section that is used where a call names none, so x is now 2 from [lib] instead
    // of 1 from [jqrt].
    GetConfigManager()->UpdateSectionHeader("lib");
    EXPECT_EQ(ReadI32("x"), Result(0, 2));
    LStrHandle section = nullptr;
    EXPECT_EQ(GetConfigManager()->GetHostPrefsSection(&section), kNoErr);
    EXPECT_EQ(StdStringFromLStr(section, 1), "lib");

    int32_t value = 0;
    const ConstPStr x = reinterpret_cast<ConstPStr>("\1x");
    const PathRef same("/c/fq-rt.ini", PathRef::kStringUnix), missing("/c/none.ini", PathRef::kStringUnix), unc(PathRef::kUNC);
    EXPECT_EQ(CfgGetDefaultFrom(&same, kCfgI32, x, &value), kNoErr);
    // Reading from a given file doesn't follow the section that was set above: the same file gives
    // 1 here.
    EXPECT_EQ(value, 1);
    // A file that doesn't exist gives the same error as a missing key, while a bare UNC path and a
    // null path have errors of their own.
    EXPECT_EQ(CfgGetDefaultFrom(&missing, kCfgI32, x, &value), kConfigNotSetErr);
    EXPECT_EQ(CfgGetDefaultFrom(&unc, kCfgI32, x, &value), kArgErr);
    EXPECT_EQ(CfgGetDefaultFrom(nullptr, kCfgI32, x, &value), kFailureErr);
}

TEST(ConfigManagerService, RunsOnceAndStops)
{
    int32_t value = 0;
    Path path = nullptr;
    // Used before the start and after the stop, so that callers see the same error in both states.
    auto mustBeOff = [&] {
        EXPECT_EQ(CfgGetDefault(kCfgI32, "x", &value), kFailureErr);
        EXPECT_EQ(CfgWrite(kCfgI32, "x", &value), kFailureErr);
        EXPECT_EQ(CfgRemove(kCfgI32, "x"), kFailureErr);
        EXPECT_EQ(CfgGetPrefFilePath(&path), kFailureErr);
        EXPECT_EQ(RegisterConfigType(1, nullptr, nullptr), kFailureErr);
        EXPECT_EQ(UnregisterConfigType(1), kFailureErr);
    };
    mustBeOff();
    ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr);
    EXPECT_EQ(ConfigManagerService()->Init(), kNoErr);
    const ConfigManager* manager = GetConfigManager();
    // A second start fails and must leave the first manager in place, as callers may hold a
    // pointer to it.
    EXPECT_EQ(ConfigManagerService()->Init(), kFailureErr);
    EXPECT_EQ(GetConfigManager(), manager);
    EXPECT_EQ(CfgGetPrefFilePath(&path), kNoErr);
    EXPECT_EQ(path->ToString(PathRef::kStringUnix), "/c/fq-rt.ini");
    FDestroyPath(&path);
    EXPECT_EQ(ConfigManagerService()->Uninit(), kNoErr);
    // Stopping twice is allowed, unlike starting twice.
    EXPECT_EQ(ConfigManagerService()->Uninit(), kNoErr);
    mustBeOff();
}

}  // namespace
