/*
 * Checks the conversion between byte text and UTF-16 with the target's routines, without them, and
 * with routines that fail. The conversions take their routines from the one RTSymbolLoader
 * instance, which the tests overwrite, so the fixture copies it before each test and puts it back
 * afterwards. Wide and Ansi wrap the calls, own the arrays and return the text.
 */
#include "hyx/osdep/AnsiToWide.h"
#include "hyx/osdep/OSException.h"
#include "hyx/osdep/RTSymbolLoader.h"
#include <gtest/gtest.h>
#include <memory>
#include <string_view>

using namespace fq::hyx;
using namespace fq::hyx::osdep;

// The conversions on a target that has the given routines. Null stands for a missing routine.
class AnsiToWideOf : public testing::Test {
protected:
    void SetUp() override { m_found = RTSymbolLoader::instance(); }
    void TearDown() override { RTSymbolLoader::instance() = m_found; }

    static std::u16string Wide(std::string_view text, const char* locale = "")
    {
        char16_t *first = nullptr, *last = nullptr;
        AnsiToWide(text.data(), text.data() + text.size(), locale, first, last);
        // The conversion hands over a new array, which has to be freed with delete[].
        std::unique_ptr<char16_t[]> owner(first);
        // last points at the terminator, which is not part of the text.
        EXPECT_EQ(*last, 0);
        return {first, last};
    }
    static std::string Ansi(std::u16string_view text, const char* locale = "")
    {
        char *first = nullptr, *last = nullptr;
        WideToAnsi(text.data(), text.data() + text.size(), locale, first, last);
        std::unique_ptr<char[]> owner(first);
        EXPECT_EQ(*last, 0);
        return {first, last};
    }

private:
    RTSymbolLoader m_found;
};

TEST_F(AnsiToWideOf, ATargetWithRoutinesKnowsItsCodePage)
{
    ASSERT_TRUE(RTSymbolLoader::instance().MultiByteToWideChar && RTSymbolLoader::instance().WideCharToMultiByte);
    // With the routines present, even an unknown locale name is accepted.
    EXPECT_EQ(Wide("\x80 caf\xE9", "any locale"), u"\u20AC caf\u00E9");
    EXPECT_EQ(Ansi(u"\u20AC \u4E00"), "\x80 ?");
    EXPECT_EQ(Wide(""), u"");
    EXPECT_EQ(Ansi(u""), "");
}

TEST_F(AnsiToWideOf, ATargetWithoutRoutinesTakesTheNumbersAsTheyAre)
{
    RTSymbolLoader::instance() = {};
    // Byte 0x80 becomes U+0080 here, not the euro sign as with the routines.
    EXPECT_EQ(Wide("\x80 caf\xE9"), u"\u0080 caf\u00E9");
    // 0xE9 fits into a byte and is kept; 0x20AC does not and becomes a question mark.
    EXPECT_EQ(Ansi(u"\u00E9 \u20AC", "US-ASCII"), "\xE9 ?");
    EXPECT_THROW(Wide("a", "C"), exception::InvalidLocale);
    EXPECT_THROW(Ansi(u"a", "C"), exception::InvalidLocale);
}

TEST_F(AnsiToWideOf, AFailingRoutineIsReported)
{
    // The call without room asks for the size and gets 5; the call that should then convert fails.
    RTSymbolLoader::instance().MultiByteToWideChar = [](uint32_t, uint32_t, const char*, int32_t, char16_t*, int32_t room) {
        return room ? 0 : 5;
    };
    RTSymbolLoader::instance().WideCharToMultiByte = [](uint32_t, uint32_t, const char16_t*, int32_t, char*, int32_t,
                                                        const char*, int32_t*) { return 0; };
    WString text(u"kept");
    try {
        text = "abc";
        ADD_FAILURE();
    } catch (const PosixError& caught) {
        EXPECT_EQ(caught.line(), 159);
    }
    // The assignment must not give up the old text before the conversion has succeeded.
    EXPECT_EQ(text.view(), u"kept");
    EXPECT_THROW(Ansi(u"a"), PosixError);
}
