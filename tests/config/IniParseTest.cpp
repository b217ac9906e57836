/*
 * Feeds short texts to the INI parser and compares the result with the one-line form that Shown
 * makes of it, such as [A]a=1|b=2. Two tests walk through tables of ParseCase rows, one about
 * single lines and the read flags, the other about values spread over numbered lines. Their rows
 * get a fresh object from Parsed, so that no row depends on another. The other two tests cover
 * refused encodings and files that are kept sorted.
 */
#include "IniTesting.h"

using namespace std::string_literals;

namespace {

struct ParseCase {
    const char* what;
    std::string text;
    uint32_t flags;
    // Null in the row whose expected text is put together in the loop: a pointer into a temporary
    // string of 1000 characters would dangle.
    const char* shown;
};

TEST(IniParse, Lines)
{
    // 31 sets bits 0 to 4, the same range of flags from which the soak test draws.
    constexpr uint32_t kDefault = kIniReadDoubleQuotes, kAll = 31;
    // Names are matched without regard to case and keep their first spelling: in "names that come
    // again", [a] reopens [A], and kEY=2 gives Key=2. The text with \0 needs the s suffix, or it
    // would end at the zero. "\x1F""a" is split because the escape would otherwise take the a as
    // another hex digit.
    const ParseCase cases[] = {
        {"header with blanks and a remark", "  [ Net ] trailing text\na=1", kDefault, "[Net]a=1"},
        {"headers that are none", "[A]\n[]\n[ ]\n[Net\nx=1", kDefault, "[A]x=1"},
        {"only the first separator counts", "[A]\na = b = c", kDefault, "[A]a=b = c"},
        {"no key, no separator, another comment sign", "[A]\n=b\nword\n#x=1", kDefault, "[A]#x=1"},
        {"a colon only separates when loose", "[A]\na: b\nc:=d\ne:f=g", kDefault, "[A]c:=d|e:f=g"},
        {"loose", "[A]\na: b\nc:=d\ne:f=g\nh=i:j", kIniReadLoose, "[A]a=b|c=d|e=f=g|h=i:j"},
        {"no comments behind a value", "[A]\nkey = \"x\" ; note", kDefault, "[A]key=\"x\" ; note"},
        {"quotes", "[A]\na=\"x\"\nb='x'\nc=\"\nd=\"\"\ne=\"\"y\"\"", kDefault, "[A]a=x|b='x'|c=\"|d=|e=\"y\""},
        {"single quotes", "[A]\na=\"x\"\nb='x'", kIniReadSingleQuotes, "[A]a=\"x\"|b=x"},
        {"empty values are no keys", "[A]\na=\nb=  ", kDefault, "[A]"},
        {"empty values are keys if asked for", "[A]\na=\nb=  ", kIniReadEmptyValues, "[A]a=|b="},
        {"keys above the first section", "x=1\n[A]\ny=2", kDefault, "[A]y=2"},
        {"keys above the first section are kept when loose", "x=1\n[A]\ny=2", kIniReadLoose, "[(null)]x=1[A]y=2"},
        {"names that come again", "[A]\nKey=1\n[B]\n[a]\nkEY=2\nz=3", kDefault, "[A]Key=2|z=3[B]"},
        {"every kind of line end", "[A]\r\na=1\r\rb=2\n\rc=3\n\nd=4\0e=5"s, kDefault, "[A]a=1|b=2|c=3|d=4|e=5"},
        {"control characters are blanks", "\x01[A\x7F]\n\x1F""a\t=\x02 1 \x03", kDefault, "[A]a=1"},
        {"other characters are no blanks", "[\xE4]\n\xC4=\xA0", kDefault, "[\xE4]\xC4=\xA0"},
        {"the UTF-8 mark is no text", "\xEF\xBB\xBF[A]\na=1", kDefault, "[A]a=1"},
        {"nothing but the mark", "\xEF\xBB\xBF", kAll, ""},
        {"nothing", "", kAll, ""},
        {"a long line", "[A]\na=" + std::string(1000, 'x'), kDefault, nullptr},
    };
    for (const ParseCase& c : cases) {
        const IniFileHolder ini = Parsed(c.text, c.flags);
        EXPECT_EQ(Shown(ini.get()), c.shown ? c.shown : "[A]a=" + std::string(1000, 'x')) << c.what;
    }
}

TEST(IniParse, JoinsContinuedValues)
{
    // The piece numbered 1 opens a run and gives the name; the next pieces are appended in file
    // order, whatever their names and numbers. So A Line0001=ab, X Line0009=cd, X Line0003=ef
    // becomes A=abcdef. If the section has a key with the joined name already, the lines stay as
    // they are.
    const ParseCase cases[] = {
        {"", "A Line0001=ab\nA Line0002=cd\nB=1", 0, "[S]A=abcd|B=1"},
        {"names and order don't matter", "A Line0001=ab\nX Line0009=cd\nX Line0003=ef", 0, "[S]A=abcdef"},
        {"two runs", "A Line1=ab\nB Line1=cd\nB Line2=ef", 0, "[S]A=ab|B=cdef"},
        {"beside a key with a value of its own", "A=1\nA Line1=ab\nA Line2=cd\nB Line1=x\nB=2", 0,
         "[S]A=1|A Line1=ab|A Line2=cd|B Line1=x|B=2"},
        {"two first pieces", "A Line1=ab\nA Line0001=cd", 0, "[S]A=ab|A Line0001=cd"},
        {"no first piece", "A Line0002=cd\nA=1\nA Line0003=x", 0, "[S]A Line0002=cd|A=1|A Line0003=x"},
        {"no numbers", "A Line=1\nA Line1x=2\nA Line-1=3\nA Line99999999999=4", 0,
         "[S]A Line=1|A Line1x=2|A Line-1=3|A Line99999999999=4"},
    };
    // The rows hold keys only. Without the header, loose reading would put them above the first
    // section, and Shown would begin with [(null)].
    for (const ParseCase& c : cases)
        EXPECT_EQ(Shown(Parsed("[S]\n" + c.text).get()), c.shown) << c.what;
    std::string_view value;  // the joined lines change the section, and B has to be found all the same
    // The parsed object dies at the end of this statement, so only the result is checked and value
    // isn't read.
    EXPECT_TRUE(IniGetValue(Parsed("[S]\nA Line1=ab\nA Line2=cd\nB=1").get(), "s", "b", &value));
}

TEST(IniParse, RefusesWideTextAndKeepsWhatItHad)
{
    const IniFileHolder ini = Parsed("[A]\nx=1");
    // The marks of UTF-16 and UTF-32 in both byte orders. The s suffix keeps the zero bytes;
    // without it the last text would be empty and would parse.
    for (const std::string& text : {"\xFF\xFE[\0"s, "\xFE\xFF\0["s, "\xFF\xFE\0\0"s, "\0\0\xFE\xFF"s})
        EXPECT_EQ(IniParse(ini.get(), text), kIniCharacterSetErr);
    EXPECT_EQ(Shown(ini.get()), "[A]x=1");
}

TEST(IniParse, SortsOnRequest)
{
    const IniFileHolder ini = Parsed("; lost\n[b]\ny=1\nX=2\n[A c]\n[a]", kPrefRead, true);
    EXPECT_EQ(Shown(ini.get()), "[a][A c][b]X=2|y=1");
    // New names go to their sorted place, not to the end: aa comes behind "A c" because a blank
    // sorts before a letter. B finds the existing [b], where xx lands between X and y, so case
    // plays no part in the order either.
    EXPECT_EQ(IniWriteString(ini.get(), "aa", "k", "1"), kIniOk);
    EXPECT_EQ(IniWriteString(ini.get(), "B", "xx", "3"), kIniOk);
    EXPECT_EQ(Shown(ini.get()), "[a][A c][aa]k=1[b]X=2|xx=3|y=1");
}

}  // namespace
