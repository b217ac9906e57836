// Parses random texts that are made of the characters with a meaning in INI files.
#include "IniTesting.h"
#include "support/Sequences.h"
#include <random>

namespace {

// The texts, names and flags come from m_random through Below, so one added or moved call changes
// what later rounds see.
class IniSoak : public testing::Test {
protected:
    // The limit must be at least 1, since 0 - 1 wraps to the largest size_t.
    size_t Below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(m_random); }

    std::string RandomText()
    {
        // The zero byte needs an explicit length, as a view of the plain literal would be empty.
        // [A] and [a] have line ends around them, so that the same section often comes again.
        static const std::string_view kPieces[] = {
            "[", "]", "=", ":", ";", "\"", "'", " ", "\t", "\r", "\n", "\r\n", "\n\r", "\n", "\n[A]\n", "\n[a]\n", "\nx=",
            "\nX: ", " Line0001=", " Line2", "(null)", "\xFF", std::string_view("\0", 1), "a", "key", "1"};
        std::string text;
        for (size_t count = Below(60); count > 0; count--)
            text += kPieces[Below(std::size(kPieces))];
        return text;
    }
    // One character, repeated one to three times, such as "aa" or "[[". So few names make it
    // likely that edits hit existing keys.
    std::string RandomName() { return std::string(1 + Below(3), char("aAkxX=[\n"[Below(8)])); }

    std::mt19937 m_random{SeedOfRun(54321)};
};

// Writes the file and reads it again, twice: the contents must not change any more.
void MustSettle(IniFile* ini, uint32_t readFlags, bool isSorted)
{
    // The given object isn't compared itself, only the two that were read from written text. The
    // first text is shown on failure because it reproduces the difference.
    std::string first, second;
    ASSERT_EQ(IniWriteBody(ini, &first), kIniOk);
    const IniFileHolder again = Parsed(first, readFlags, isSorted);
    ASSERT_EQ(IniWriteBody(again.get(), &second), kIniOk);
    const IniFileHolder last = Parsed(second, readFlags, isSorted);
    EXPECT_EQ(Shown(again.get()), Shown(last.get())) << first;
}

TEST_F(IniSoak, RandomTexts)
{
    for (Rounds rounds(3000); rounds.GoOn();) {
        // Half of the rounds use the flags of the preference file, the others one of the 32
        // combinations of bits 0 to 4.
        const uint32_t flags = Below(2) ? kPrefRead : uint32_t(Below(32));
        const bool isSorted = Below(4) == 0;
        const IniFileHolder ini = Parsed(RandomText(), flags, isSorted);
        for (size_t edits = Below(4); edits > 0; edits--) {
            const std::string section = RandomName(), key = RandomName();
            const int32_t status = IniWriteString(ini.get(), section, key, "v" + RandomName());
            // A write may refuse an odd name, but one that reports success must leave a key that
            // can be found.
            EXPECT_TRUE(status || IniKeyExists(ini.get(), section, key));
            Below(2) ? IniRemoveKey(ini.get(), RandomName(), RandomName()) : IniRemoveSection(ini.get(), RandomName());
        }
        MustSettle(ini.get(), flags, isSorted);
    }
}

}  // namespace
