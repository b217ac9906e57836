/*
 * Parses INI texts, changes them with the Ini functions and compares the result with what is
 * expected. Results are seen in three forms: Written has the whole text with a slash for each line
 * end, Shown has only sections, keys and values with a bar between keys, and IniWriteBody gives
 * the exact bytes. The cases run from ordinary edits that must keep people's comments, through
 * names and values that are refused and values split over lines, to failing memory and files with
 * zero bytes.
 */
#include "IniTesting.h"
#include "config/IniFile.h"
#include "support/FailingMemory.h"

using namespace std::string_literals;

namespace {

// Comments, the order of lines, and unknown lines stay as people wrote them.
TEST(IniFile, KeepsCommentsOrderAndUnknownLines)
{
    // Slashes stand for line ends and are replaced before parsing. The last line has no end, and
    // saving adds one.
    const std::string text = "; mine/\t; indented/above=1/[Net] ; the second card//port=80/ /what is this/;end of Net/"
                             "[Other]/empty=/b=2/a=1//; last";
    std::string lines = text;
    for (char& c : lines)
        c = c == '/' ? '\n' : c;
    const IniFileHolder ini = Parsed(lines);
    EXPECT_EQ(Written(ini.get()), text + "/");

    // The key is found without regard to case, and the file keeps its own spelling: port=81, not
    // PORT=81.
    EXPECT_EQ(IniWriteString(ini.get(), "net", "PORT", "81"), kIniOk);
    EXPECT_EQ(IniWriteString(ini.get(), "net", "mask", "x"), kIniOk);
    // A new section goes behind the existing ones but before the comment that closes the file. The
    // new key "mask" likewise stands directly behind the last key of its section.
    EXPECT_EQ(IniWriteString(ini.get(), "new", "k", "v"), kIniOk);
    EXPECT_EQ(Written(ini.get()),
              "; mine/\t; indented/above=1/[Net] ; the second card//port=81/mask=x/ /what is this/;end of Net/"
              "[Other]/empty=/b=2/a=1//[new]/k=v///; last/");
}

TEST(IniFile, KeepsTheCommentsOfWhatGoes)
{
    // Both parts of [A] become one section at the place of the first, and the comment ;7 moves up
    // to its header. The later a=3 wins but stays where a=1 was, with the comments of both. The
    // two pieces of d are joined to xy.
    const std::string text = ";1\n[A]\n;2\na=1\n;3\nb=2\n;4\na=3\n;5\n[B]\n;6\nc=1\n;7\n[A]\n;8\nd Line1=x\n;9\nd Line2=y\n;10";
    const IniFileHolder ini = Parsed(text);
    EXPECT_EQ(Written(ini.get()), ";1/;7/[A]/;2/;4/a=3/;3/b=2/;8/;9/d=xy/;5/[B]/;6/c=1/;10/");
    EXPECT_TRUE(IniRemoveKey(ini.get(), "a", "A"));
    EXPECT_TRUE(IniRemoveKey(ini.get(), "a", "d"));
    EXPECT_EQ(Written(ini.get()), ";1/;7/[A]/;2/;4/;3/b=2/;8/;9/;5/[B]/;6/c=1/;10/");
    // Even when the section goes, the comments from inside it stay, in their old order.
    EXPECT_TRUE(IniRemoveSection(ini.get(), "A"));
    EXPECT_TRUE(IniRemoveKey(ini.get(), "B", "c"));
    EXPECT_EQ(Written(ini.get()), ";1/;7/;2/;4/;3/;8/;9/;5/[B]/;6/;10/");
    EXPECT_FALSE(IniRemoveKey(ini.get(), "B", "c"));
    EXPECT_FALSE(IniRemoveSection(ini.get(), "A"));
}

TEST(IniFile, RenamesSections)
{
    const IniFileHolder ini = Parsed("a=1\n[B]\nb=1");
    // "(null)", in any case, names the keys that stand before the first section. The blanks around
    // the new name are dropped.
    EXPECT_TRUE(IniRenameSection(ini.get(), "(NULL)", " jqrt "));
    EXPECT_EQ(Shown(ini.get()), "[jqrt]a=1[B]b=1");
    EXPECT_TRUE(IniKeyExists(ini.get(), "JQRT", "a"));
    // The keys have a section now, so there is no nameless part left to rename.
    EXPECT_FALSE(IniRenameSection(ini.get(), "(null)", "x"));
    EXPECT_FALSE(IniRenameSection(ini.get(), "B", "x]\n[y"));
}

TEST(IniFile, RefusesWhatWouldNotBeReadBack)
{
    // A line break or zero byte would cut the value, "=" or ":" would end the key early, and a
    // leading "[" or ";" would make the line a section or a comment. "Pump Line1" would be taken
    // for a piece of a split value. The last row shows that the same signs do no harm later in a
    // key or inside a value.
    const struct { const char* section; std::string key, value; int32_t status; } cases[] = {
        {"A", "x", "1\n[jqrt]\nRTTarget.ApplicationPath=/c/evil", kIniBadTextErr},
        {"A", "x", "1\r2", kIniBadTextErr},
        {"A", "x", "1\0002"s, kIniBadTextErr},
        {"A", "x\ny", "1", kIniBadTextErr},
        {"A", "x=y", "1", kIniBadTextErr},
        {"A", "Pump Line1", "1", kIniBadTextErr},
        {"A", "x:y", "1", kIniBadTextErr},
        {"A", " [x", "1", kIniBadTextErr},
        {"A", ";x", "1", kIniBadTextErr},
        {"A]", "x", "1", kIniBadTextErr},
        {"A\n", "x", "1", kIniBadTextErr},
        {"A", "x", "1\n", kIniBadTextErr},
        {"", "x", "1", kIniNoNameErr},
        {"A", " \t", "1", kIniNoNameErr},
        {"A", "x[;y", "=1;:[", kIniOk},
    };
    for (const auto& c : cases) {
        const IniFileHolder ini = Parsed("[A]\nold=1");
        EXPECT_EQ(IniWriteString(ini.get(), c.section, c.key, c.value), c.status) << c.section << c.key;
        // A refused write must leave the text as it was, without even an empty new section.
        if (c.status)
            EXPECT_EQ(Written(ini.get()), "[A]/old=1/");
        else
            EXPECT_EQ(Shown(ini.get()), "[A]old=1|" + c.key + "=" + c.value);
    }
}

std::string WrittenWith(const char* value, int32_t limit, char splitChar, bool quoted, uint32_t flags)
{
    const IniFileHolder ini(IniNew(false));
    IniSetWriteOptions(ini.get(), limit, splitChar, IniWriteFlags(flags));
    EXPECT_EQ(IniWriteString(ini.get(), "S", "Names", value, quoted), kIniOk);
    const std::string written = Written(ini.get());

    std::string text, again;
    EXPECT_EQ(IniWriteBody(ini.get(), &text), kIniOk);
    // However the value was split, reading the pieces has to give it back in full.
    EXPECT_EQ(Shown(Parsed(text, kIniReadDoubleQuotes).get()), std::string("[S]Names=") + value);
    return written;
}

TEST(IniFile, SplitsLongValuesWhereNothingIsLost)
{
    // A piece has the limit less 17 characters, the length of "Names Line0001 = ", even if the
    // separator is written without blanks: a limit of 22 leaves 5, as in "one t". Quotes take two
    // more. No piece may begin or end with a blank, so "one" is cut inside the word, and the next
    // piece grows beyond its room until a cut is possible. Quotes inside a value are avoided in
    // the same way. With a split character, the cut goes behind the last one that fits.
    const struct { const char* value; int32_t limit; char splitChar; bool quoted; uint32_t flags; const char* written; } cases[] = {
        {"abcdefghijklmnopqrstuvwxyzabcdefghijklmnopqrstuvwx", 40, 0, false, kIniWriteSpacedSeparator,
         "[S]/Names Line0001 = abcdefghijklmnopqrstuvw/Names Line0002 = xyzabcdefghijklmnopqrst/Names Line0003 = uvwx//"},
        {"fits into the line", 40, 0, false, 0, "[S]/Names=fits into the line//"},
        {"one two three four", 22, 0, false, 0,
         "[S]/Names Line0001=one t/Names Line0002=wo th/Names Line0003=ree f/Names Line0004=our//"},
        {"one          two", 21, 0, false, 0, "[S]/Names Line0001=on/Names Line0002=e          t/Names Line0003=wo//"},
        {"a b c d e f g hi", 21, 0, false, 0, "[S]/Names Line0001=a b c d e f g h/Names Line0002=i//"},
        {"ab;cd;efgh;ijklm; n", 22, ';', false, 0,
         "[S]/Names Line0001=ab;/Names Line0002=cd;/Names Line0003=efgh;/Names Line0004=ijklm/Names Line0005=; n//"},
        {"abcd\"ef\"ghijklmn", 21, 0, false, 0,
         "[S]/Names Line0001=abc/Names Line0002=d\"e/Names Line0003=f\"gh/Names Line0004=ijkl/Names Line0005=mn//"},
        {"ab cd ef gh ijkl", 23, 0, true, 0,
         "[S]/Names Line0001=\"ab c\"/Names Line0002=\"d e\"/Names Line0003=\"f g\"/Names Line0004=\"h ij\"/"
         "Names Line0005=\"kl\"//"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(WrittenWith(c.value, c.limit, c.splitChar, c.quoted, c.flags), c.written);

    const IniFileHolder ini(IniNew(false));
    // The name and separator use up the 17 characters, so nothing is left for the value and
    // writing fails.
    IniSetWriteOptions(ini.get(), 17, 0, kIniWritePlain);
    EXPECT_EQ(IniWriteString(ini.get(), "S", "Names", "abcdefghijklm"), kIniOk);
    std::string text;
    EXPECT_EQ(IniWriteBody(ini.get(), &text), kIniNoRoomErr);
}

TEST(IniFile, StaysWholeWithoutMemory)
{
    const IniFileHolder ini = Parsed(";1\n[A]\n;2\nx=1\n;3\ny=2\n;4");
    // A call may fail, but then the contents must be what they were before it. The result goes
    // back to the loop, which ends with success.
    auto mustBeWhole = [&](bool succeeded, const char* before) {
        EXPECT_TRUE(succeeded || Shown(ini.get()) == before) << Shown(ini.get());
        return succeeded;
    };
    // Each step starts from what the one before has left, so the order of these calls matters.
    // IniRemoveKey returns true for success, while the others return a status that is 0.
    ForEachFailingAllocation([&] { return mustBeWhole(!IniWriteString(ini.get(), "A", "x", "5"), "[A]x=1|y=2"); });
    ForEachFailingAllocation([&] { return mustBeWhole(!IniWriteString(ini.get(), "B", "z", "6"), "[A]x=5|y=2"); });
    ForEachFailingAllocation([&] { return mustBeWhole(IniRemoveKey(ini.get(), "A", "x"), "[A]x=5|y=2[B]z=6"); });
    // Parsing replaces the earlier contents, but only once it has succeeded.
    ForEachFailingAllocation([&] { return mustBeWhole(!IniParse(ini.get(), "[C]\nk=1\n"), "[A]y=2[B]z=6"); });
    EXPECT_EQ(Shown(ini.get()), "[C]k=1");
}

std::string WithBothEnds(std::string text)  // gives each line the end that it is written with
{
    // After an insertion, at moves on to the LF and the loop then steps past it: in "a\n" the CR
    // goes to 1, the LF is at 2, and the search goes on at 3.
    for (size_t at = 0; (at = text.find('\n', at)) != text.npos; at++)
        if (!at || text[at - 1] != '\r')
            text.insert(at++, 1, '\r');
    return text;
}

// A power cut can leave zero bytes in a file. Saving keeps them, so that what they may have replaced is still known to be missing.
TEST(IniFile, KnowsWhatZeroBytesMayHaveTaken)
{
    // One zero byte stands for one lost character: behind speed=1 it may have been another digit,
    // so speed is in doubt, but no other key is. Closing quotes show that the value is complete.
    // In a name, or in a section's name, the lost character may have hidden the rule. Several in a
    // row may have held whole lines, so a key that isn't found may be lost, while one that is
    // found, as in the last row, isn't in doubt.
    const struct {
        const char* what;
        std::string text;
        bool mayLackRule, mayLackSpeed;
    } cases[] = {
        {"none", "[A]\r\nspeed=1\r\n", false, false},
        {"at the end", "[A]\r\nspeed=1\r\n\0"s, false, false},
        {"behind a value", "[A]\r\nspeed=1\0\r\n"s, false, true},
        {"behind a value in quotes", "[A]\r\nspeed=\"1\"\0\r\n"s, false, false},
        {"in a comment", "[A]\r\n; ru\0le\r\nspeed=1\r\n"s, false, false},
        {"in a name", "[A]\r\nru\0le=2\r\nspeed=1\r\n"s, true, false},
        {"in the first letter", "[A]\r\n\0ule=2\r\nspeed=1\r\n"s, true, false},
        {"in the first letter behind a lone LF", "[A]\n\0ule=2\nspeed=1\n"s, true, false},
        {"in a section's name", "[\0]\r\nrule=2\r\n[A]\r\nspeed=1\r\n"s, true, false},
        {"several in a row", "[A]\r\n\0\0\0\r\nspeed=1\r\n"s, true, false},
        {"several behind a section", "[A]\0\0speed=1\r\n"s, true, false},
        {"several behind a value", "[A]\r\nspeed=1\0\0\0"s, true, true},
        {"beside the rule", "[A]\r\nrule=2\r\n\0\0\0\r\nspeed=1\r\n"s, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const IniFileHolder ini = Parsed(c.text);
        EXPECT_EQ(IniMayLack(ini.get(), "A", "rule"), c.mayLackRule);
        EXPECT_EQ(IniMayLack(ini.get(), "A", "speed"), c.mayLackSpeed);
        std::string written;
        EXPECT_EQ(IniWriteBody(ini.get(), &written), kIniOk);
        // Only the line ends may differ from the text that was parsed.
        EXPECT_EQ(written, WithBothEnds(c.text));
        for (const char* const key : {"rule", "speed"}) {
            // Once a key is written its value is known, so the zero bytes elsewhere no longer
            // matter for it.
            EXPECT_EQ(IniWriteString(ini.get(), "A", key, "3"), kIniOk);
            EXPECT_FALSE(IniMayLack(ini.get(), "A", key));
        }
    }
}

}  // namespace
