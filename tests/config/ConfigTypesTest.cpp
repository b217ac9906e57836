// Each case reads a text and writes the value again. The result "21" means that the text was refused.
#include "ConfigServices.h"
#include "config/ConfigTypeRegistry.h"
#include "core/memory/MemoryManager.h"
#include "core/Rect.h"
#include "support/FailingMemory.h"
#include "text/strings/CPStr.h"
#include <gmock/gmock.h>
#include <list>

using testing::ElementsAre;

namespace {

class ConfigTypes : public ConfigServices {
protected:
    struct Case { std::string text, again; };

    // Both pointers lead to the value, in the form that its type wants: `in` for reading, `out` for writing.
    static void Check(QuadChar type, void* in, const void* out, std::initializer_list<Case> cases)
    {
        // The cases share one value and run in order, so each starts with what the one before has
        // left. The types that append depend on this.
        for (const Case& c : cases) {
            std::string again;
            if (MgErr err = GetConfigManager()->ValueFromString(type, c.text, in))
                again = std::to_string(err);
            else
                EXPECT_EQ(GetConfigManager()->ValueToString(type, out, &again), kNoErr);
            EXPECT_EQ(again, c.again) << "from " << c.text;
        }
    }
    template <class T> static void Check(QuadChar type, std::initializer_list<Case> cases)
    {
        T value{};
        Check(type, &value, &value, cases);
    }
    static void CheckHandle(QuadChar type, std::initializer_list<Case> cases)
    {
        // Four zero bytes are an empty list, as the count comes first. For these types the handle
        // itself is the value in both directions.
        UHandle h = DSNewHClr(4);
        Check(type, h, h, cases);
        DSDisposeHandle(h);
    }
};

TEST_F(ConfigTypes, Numbers)
{
    // Words are matched without regard to case and may be in quotes, but a leading blank or a
    // digit is refused.
    Check<int32_t>(kCfgBool, {{"TRUE", "True"}, {"Yes", "True"}, {"on", "True"}, {"OFF", "False"}, {"no", "False"},
                              {"'false'", "False"}, {"1", "21"}, {" true", "21"}, {"", "21"}});
    // Blanks before the number and anything behind it are ignored, so " -42xyz" gives -42. A value
    // one above the largest int32_t is refused rather than wrapped.
    Check<int32_t>(kCfgI32, {{" -42xyz", "-42"}, {"+7", "7"}, {"2147483647", "2147483647"}, {"2147483648", "21"},
                             {"abc", "21"}, {"+-1", "21"}, {"", "21"}});
    // 1e99 would fit a double but not a float, and is refused. Values too small for a float become
    // 0. A comma ends the number, so "1,5" gives 1.
    Check<float>(kCfgF32, {{"0.1", "0.100000"}, {" 1.5e1 V", "15.000000"}, {"-3", "-3.000000"}, {"1e99", "21"}, {"1e999", "21"}, {"1e-50", "0.000000"}, {"1e-999", "0.000000"}, {"1,5", "1.000000"}, {"x", "21"}});
    // Semicolons and blanks both separate, and empty entries are dropped. An entry has to be a
    // number to its end, unlike with kCfgI32.
    CheckHandle(kCfgI32List, {{"1;2;3", "1;2;3"}, {"1 2 -3", "1;2;-3"}, {";;1;;2;", "1;2"}, {"", ""}, {"1,2", "21"}, {"0x10", "21"}});
    // Any value but 0 counts as true when written; it needn't be 1.
    const int32_t seven = 7;
    std::string text;
    EXPECT_EQ(GetConfigManager()->ValueToString(kCfgBool, &seven, &text), kNoErr);
    EXPECT_EQ(text, "True");
}

TEST_F(ConfigTypes, Texts)
{
    // 255 is the most that the length byte of a Pascal string can express, so one character more
    // has to be refused.
    const std::string longest(255, 'x');
    const std::initializer_list<Case> cases = {
        {"ab", "\"ab\""}, {"\" a;b \"", "\" a;b \""}, {"\"\"a\"\"", "\"\"a\"\""}, {"", "\"\""}, {longest, "\"" + longest + "\""}};
    const std::initializer_list<Case> tooLong = {{longest + "x", "21"}};
    Check<std::string>(kCfgStdString, cases);
    CheckHandle(kCfgPStr, cases);
    CheckHandle(kCfgPStr, tooLong);

    // Room for the length byte and 255 characters. This type takes the address of a PStr variable,
    // not the buffer itself.
    uint8_t buffer[256] = {};
    PStr variable = buffer;
    Check(kCfgPStr255, &variable, &variable, cases);
    Check(kCfgPStr255, &variable, &variable, tooLong);
    // There is no buffer to fill, so reading gives error 1 instead of making one.
    variable = nullptr;
    Check(kCfgPStr255, &variable, &variable, {{"a", "1"}});

    LStrHandle h = nullptr;
    // Reading takes &h but writing takes h by value. The handle must exist before the Check below,
    // or a null would be passed on for writing.
    EXPECT_EQ(GetConfigManager()->ValueFromString(kCfgLStr, "", &h), kNoErr);  // makes the handle
    Check(kCfgLStr, &h, h, cases);
    DSDisposeHandle(h);
}

TEST_F(ConfigTypes, TextLists)
{
    // Escaped, the 255 semicolons take 510 characters. The text is still accepted, as the limit
    // applies to the entry without its backslashes; one more x makes 256 and is refused.
    const std::string longest(255, ';');
    std::string escaped;
    for (char c : longest)
        escaped.append(1, '\\').append(1, c);
    // A backslash has no meaning in this type: "a\;b" is split at the semicolon, and joining the
    // pieces gives the same text again. Empty entries are kept.
    CheckHandle(kCfgCPStr, {{"a;;b", "\"a;;b\""}, {"a;", "\"a;\""}, {";", "\";\""}, {"", "\"\""}, {"a\\;b", "\"a\\;b\""},
                            {"a;" + std::string(256, 'x'), "21"}});
    // A backslash takes the next character as it is: "a\;b;c\\d" has the two entries a;b and c\d.
    // One before a plain letter or at the end is dropped.
    CheckHandle(kCfgCPStrEscaped, {{"a\\;b;c\\\\d", "\"a\\;b;c\\\\d\""}, {"a\\", "\"a\""}, {"\\x", "\"x\""}, {"", "\"\""},
                                   {escaped, "\"" + escaped + "\""}, {escaped + "x", "21"}});
    // Reading replaces a plain vector, but appends to an escaped one.
    Check<std::vector<std::string>>(kCfgStdStringVector, {{"a;;b", "\"a;;b\""}, {"", "\"\""}, {"a;", "\"a;\""}});
    // The vector holds a;b and c after the first case. The empty text adds nothing, and "x;" adds
    // x and an empty entry, which shows as the last semicolon.
    Check<std::vector<std::string>>(kCfgStdStringVectorEscaped, {{"a\\;b;c", "\"a\\;b;c\""}, {"", "\"a\\;b;c\""}, {"x;", "\"a\\;b;c;x;\""}});
}

TEST_F(ConfigTypes, NullIsAnEmptyValue)
{
    // Text types and the path list write null as a pair of quotes and the number list as nothing,
    // while a single number and the PathRef list refuse it.
    const struct { QuadChar type; MgErr err; const char* text; } cases[] = {
        {kCfgStdString, 0, "\"\""}, {kCfgPStr, 0, "\"\""}, {kCfgLStr, 0, "\"\""}, {kCfgCPStr, 0, "\"\""},
        {kCfgPathList, 0, "\"\""}, {kCfgI32List, 0, ""}, {kCfgI32, kArgErr, ""}, {kCfgPathRefList, kArgErr, ""}};
    for (const auto& c : cases) {
        std::string text;
        EXPECT_EQ(GetConfigManager()->ValueToString(c.type, nullptr, &text), c.err);
        EXPECT_EQ(text, c.text);
        // Reading needs a place for the value, so null is refused here even for types that can
        // write it.
        EXPECT_EQ(GetConfigManager()->ValueFromString(c.type, "1", nullptr), kArgErr);
    }
}

// A bad text leaves the caller's default value unchanged.
TEST_F(ConfigTypes, BadTextsChangeNothing)
{
    for (QuadChar type : {kCfgI32List, kCfgCPStr, kCfgCPStrEscaped}) {
        UHandle h = DSNewHandle(4);
        Check(type, h, h, {{"1;2", type == kCfgI32List ? "1;2" : "\"1;2\""}});
        std::string after;
        // The 3 is fine by itself, but what follows is neither a number nor short enough for an
        // entry. The whole text has to be checked before the old list is replaced.
        EXPECT_EQ(GetConfigManager()->ValueFromString(type, "3;" + std::string(300, 'x'), h), kConfigBadTextErr);
        EXPECT_EQ(GetConfigManager()->ValueToString(type, h, &after), kNoErr);
        EXPECT_THAT(after, testing::HasSubstr("1;2"));
        DSDisposeHandle(h);
    }
}

TEST_F(ConfigTypes, Paths)
{
    // Quotes around a path are removed and not written again. An empty text gives the path that is
    // written as "/", and "a/../b" is reduced to "b".
    const std::initializer_list<Case> cases = {{"/c/app", "/c/app"}, {"\"/c/my app.rtexe\"", "/c/my app.rtexe"}, {"", "/"}, {"a/../b", "b"}};
    PathRef path;
    Check(kCfgPath, &path, &path, cases);
    Path variable = nullptr;
    Check(kCfgPathPtr, &variable, &variable, cases);  // makes the path
    FDestroyPath(&variable);

    UHandle h = DSNewHClr(4);
    // Blanks before an entry are dropped, but those behind it belong to the name: "/c/a " keeps
    // its blank. Empty entries vanish.
    for (const Case& c : {Case{" /c/a; /c/b;", "\"/c/a;/c/b\""}, {"/c/a ;b", "\"/c/a ;b\""}, {";;", "\"\""}, {"", "\"\""}}) {
        Check(kCfgPathList, h, h, {c});
        // The list is a count followed by pointers from byte 4 on. The paths have to be destroyed
        // one by one, since disposing of the handle wouldn't free them.
        int32_t count = *reinterpret_cast<int32_t*>(*h);
        for (Path* paths = reinterpret_cast<Path*>(*h + 4); count > 0; count--)
            FDestroyPath(paths++);
    }
    DSDisposeHandle(h);
    // This type keeps empty entries as "/" and appends: the first case leaves "/", and the second
    // adds /a, / and /b behind it.
    Check<std::list<PathRef>>(kCfgPathRefList, {{"", "\"/\""}, {"/a;;/b", "\"/;/a;/;/b\""}});
}

TEST_F(ConfigTypes, ColorsAndRectangles)
{
    // Texts are hexadecimal and come back with eight digits. Of the values above 1000000, 1000003
    // and 100003d pass, while 1000001 and 100003e give error 1. A text that isn't a number gives
    // 21 instead.
    Check<uint32_t>(kCfgColor, {{"ff0000", "00ff0000"}, {"TRANSPARENT", "transparent"}, {"transparent-blue", "transparent"},
                                {"1000000", "transparent"}, {"1000003", "01000003"}, {"100003d", "0100003d"}, {"1000001", "1"},
                                {"100003e", "1"}, {"2000000", "1"}, {"ffffffff", "1"}, {"red", "21"}});
    // Each side has 16 bits, so 70000 becomes 70000 - 65536 = 4464. A fifth number is ignored, but
    // fewer than four are refused.
    Check<Rect>(kCfgRect, {{"1,2,3,4", "1,2,3,4"}, {" 1, -2 ,3,4,5", "1,-2,3,4"}, {"70000,0,0,0", "4464,0,0,0"}, {"1,2,3", "21"},
                           {"a,b,c,d", "21"}, {",,,", "21"}});
    int32_t isValid = 1;
    // With a flag to report through, a bad color is returned unchanged. Without one, as below, it
    // becomes 0.
    EXPECT_EQ(ConfigCheckColor(0x0100003E, &isValid), 0x0100003Eu);
    EXPECT_FALSE(isValid);
    EXPECT_EQ(ConfigCheckColor(0x01000001, nullptr), 0u);
}

// The two font functions in the test below capture nothing, so they pass the style to each other
// through this variable.
FontStyle gFont;

TEST_F(ConfigTypes, Fonts)
{
    // Anything before the first quote is skipped. The style letters may come in any order and
    // case, and are written as BISU: "bius" gives BISU.
    const std::initializer_list<Case> cases = {
        {"\"Courier\" 12 BI", "\"Courier\" 12 BI"}, {"x \"a b\"  9 bius", "\"a b\" 9 BISU"}, {"\"Courier\" 12", "\"Courier\" 12"},
        {"Courier 12", "21"}, {"\"\" 12", "21"}, {"\"Courier 12", "21"}, {"\"Courier\" big", "21"}, {"\"Courier\"", "21"},
        {"\"" + std::string(256, 'x') + "\" 12", "21"}};
    gFontImports = {[](const FontStyle& style) { gFont = style; return 5u; }, [](uint32_t, FontStyle* style) { *style = gFont; }};
    Check<uint32_t>(kCfgFont, cases);
    // Without the font functions reading still succeeds, but the font is written with no name and
    // size 0.
    gFontImports = {};
    Check<uint32_t>(kCfgFont, {{"\"Courier\" 12 BI", "\"\" 0"}});  // this platform has no fonts
}

// Older callers name types by a number.
TEST_F(ConfigTypes, OldNumbers)
{
    int32_t value = 0;
    EXPECT_EQ(GetConfigManager()->ValueFromString(3, "yes", &value), kNoErr);
    EXPECT_EQ(value, 1);
    // The numbers 0 to 14 are already taken, so 15 is the first that can be registered.
    for (QuadChar number = 0; number <= 14; number++)
        EXPECT_EQ(RegisterConfigType(number, nullptr, nullptr), kFailureErr) << number;
    EXPECT_EQ(RegisterConfigType(15, nullptr, nullptr), kNoErr);
    EXPECT_EQ(RegisterConfigType(15, nullptr, nullptr), kFailureErr);
    EXPECT_EQ(UnregisterConfigType(15), kNoErr);
    // Unregistering a number that is no longer there succeeds.
    EXPECT_EQ(UnregisterConfigType(15), kNoErr);
    EXPECT_EQ(GetConfigManager()->ValueFromString(15, "yes", &value), kConfigNoTypeErr);
}

// A type function that throws doesn't stop later calls from working.
TEST_F(ConfigTypes, SurvivesAFailure)
{
    std::string value;
    // Too long for the room inside a std::string, so reading has to allocate.
    const std::string text(100, 'x');
    ForEachFailingAllocation([&] {
        const MgErr err = ConfigTypeValueFromString(kCfgStdString, text, &value);
        // A failed allocation has to come back as an error code, not as an exception. The function
        // returns true once a call has succeeded.
        EXPECT_TRUE(!err || err == kConfigMemErr) << err;
        return !err;
    });
    EXPECT_EQ(value, text);
}

}  // namespace
