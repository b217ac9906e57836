/*
 * Runs the same tests on the narrow and the wide string, with TypeParam as the class; most texts
 * are narrow literals that the wide class converts. The tests cover buffer sizes, sources inside
 * the string's own buffer, positions, comparison and length limits, and the last one converts
 * between the widths. Equality ignores case, so where exact characters matter, view() is compared
 * instead.
 */
#include "hyx/Exception.h"
#include "hyx/StringBase.h"
#include <gtest/gtest.h>

using namespace fq::hyx;

template <class Text> class StringBaseOf : public testing::Test {};
using BothWidths = testing::Types<String, WString>;
TYPED_TEST_SUITE(StringBaseOf, BothWidths);

TYPED_TEST(StringBaseOf, AlwaysHasATerminatedBufferOfItsOwn)
{
    TypeParam empty, fromNull(static_cast<const char*>(nullptr)), fromWideNull(static_cast<const char16_t*>(nullptr));
    for (const TypeParam* text : {&empty, &fromNull, &fromWideNull}) {
        EXPECT_TRUE(text->empty());
        EXPECT_EQ(text->capacity(), 0u);
        // Even without capacity there is a terminator to read, so c_str can be used on an empty
        // string.
        EXPECT_EQ(*text->c_str(), 0);
    }
    TypeParam five("hello");
    EXPECT_EQ(five.size(), 5u);
    EXPECT_EQ(five.capacity(), 5u);
    EXPECT_EQ(*five.end(), 0);
}

TYPED_TEST(StringBaseOf, KeepsABufferThatFitsAndGivesUpWasteAndGrowsByDoubling)
{
    TypeParam text(size_t(10), 'x');
    text = "abcdef";  // was converted for the wide string, so this text has its own buffer
    text = TypeParam(size_t(10), 'x');
    const TypeParam six("abcdef"), three("abc");
    text = six;
    // Six characters stay in the buffer for ten, but three give it up for one that fits exactly.
    EXPECT_EQ(text.capacity(), 10u);
    text = three;
    EXPECT_EQ(text.capacity(), 3u);
    EXPECT_EQ(text, three);

    TypeParam five("hello");
    five.append(1, '!');
    // Growth reserves twice the new length, 2 * 6 = 12, whereas the sum below gets exactly 6 + 3 =
    // 9.
    EXPECT_EQ(five.capacity(), 12u);
    EXPECT_EQ((five + three).capacity(), 9u);

    std::vector<size_t> capacities;
    TypeParam letters;
    for (char c = 'a'; c <= 'z'; c++) {
        letters.append(1, c);
        if (capacities.empty() || capacities.back() != letters.capacity())
            capacities.push_back(letters.capacity());
    }
    // Each new buffer comes when the old one is full: length 1 gives 2, 3 gives 6, 7 gives 14 and
    // 15 gives 30.
    EXPECT_EQ(capacities, (std::vector<size_t>{2, 6, 14, 30}));
    EXPECT_EQ(letters, TypeParam("abcdefghijklmnopqrstuvwxyz"));
}

TYPED_TEST(StringBaseOf, TakesItsOwnTextAsASource)
{
    TypeParam text("0123456789");
    text.append(text);
    EXPECT_EQ(text, TypeParam("01234567890123456789"));
    // The source is the tail of the buffer that is being overwritten.
    text = text.c_str() + 18;
    EXPECT_EQ(text, TypeParam("89"));
    text = text.c_str();
    text = *&text;
    EXPECT_EQ(text, TypeParam("89"));
    // Replaces the "9" of "89" with the whole old text, giving "8" + "89". The next call replaces
    // "88" with the "9" behind it.
    text.replace(1, 1, text, 0);
    EXPECT_EQ(text, TypeParam("889"));
    text.replace(0, 2, text, 2, 1);
    EXPECT_EQ(text, TypeParam("99"));
}

TYPED_TEST(StringBaseOf, ChangesAreCutToTheTextAndRefusedBehindItsEnd)
{
    const TypeParam six("abcdef");
    TypeParam text(six);
    // A position equal to the length is allowed and changes nothing; only one beyond it throws.
    EXPECT_EQ(text.erase(6), six);
    EXPECT_EQ(text.erase(2), TypeParam("ab"));
    // Both counts of 99 are cut: all behind the "a" goes, and "ef" is what six has from position
    // 4.
    EXPECT_EQ(text.replace(1, 99, six, 4, 99), TypeParam("aef"));
    EXPECT_EQ(text.replace(1, 1, six), TypeParam("aabcdeff"));
    EXPECT_EQ(TypeParam(six, 4, 99), TypeParam("ef"));
    EXPECT_EQ(text.append(six, 4, 1), TypeParam("aabcdeffe"));

    const TypeParam before(text);
    // The text has 9 characters here and six has 6, so 10 and 7 are the first or next positions
    // past the end.
    EXPECT_THROW(text.erase(10), exception::OutOfRange2);
    EXPECT_THROW(text.replace(10, 0, six), exception::OutOfRange2);
    EXPECT_THROW(text.replace(0, 0, six, 7), exception::OutOfRange2);
    EXPECT_THROW(text.append(six, 7), exception::OutOfRange2);
    EXPECT_THROW(TypeParam(six, 7), exception::OutOfRange2);
    EXPECT_EQ(text, before);
}

TYPED_TEST(StringBaseOf, FindsPositions)
{
    constexpr size_t npos = TypeParam::npos;
    const TypeParam text("abcabc"), bc("bc"), none;
    EXPECT_EQ(text.find('c'), 2u);
    EXPECT_EQ(text.find('c', 3), 5u);
    EXPECT_EQ(text.find('c', 6), npos);
    // Searching respects case, although comparing does not.
    EXPECT_EQ(text.find('C'), npos);
    EXPECT_EQ(text.find(bc, 2), 4u);
    EXPECT_EQ(text.find(none, 5), 5u);
    // An empty text is found at any position before the end but not at the end itself, unlike in
    // std::string.
    EXPECT_EQ(text.find(none, 6), npos);
    EXPECT_EQ(text.rfind(bc), 4u);
    // The position limits where a match may start, so the one at 4 is passed over.
    EXPECT_EQ(text.rfind(bc, 3), 1u);
    EXPECT_EQ(bc.rfind(text), npos);
    EXPECT_EQ(text.find_first_of(bc, 3), 4u);
    EXPECT_EQ(text.find_first_not_of(bc, 1), 3u);
    EXPECT_EQ(text.find_first_not_of(text), npos);
}

TYPED_TEST(StringBaseOf, ComparesWithoutCase)
{
    const TypeParam hello("Hello");
    EXPECT_EQ(hello, TypeParam("HELLO"));
    EXPECT_TRUE(hello.equalsNoCase(TypeParam("hello").c_str()));
    EXPECT_LT(TypeParam("abc"), TypeParam("ABD"));
    EXPECT_LT(TypeParam("ab"), TypeParam("abc"));
    // Letters are compared as capitals: "_" is 0x5F and "A" is 0x41. Folding to small letters
    // would reverse the order.
    EXPECT_GT(TypeParam("_"), TypeParam("a"));  // sorted after the capitals and before the small letters
    // When one text begins with the other, the result is the difference in length, 3 - 5.
    EXPECT_EQ(TypeParam("abc").compare(TypeParam("abcde")), -2);
    const TypeParam longText(size_t(1000), 'a'), longOther(size_t(1000), 'A');
    EXPECT_EQ(longText, longOther);
    EXPECT_LT(longText, longOther + TypeParam("a"));
}

TYPED_TEST(StringBaseOf, RefusesLengthsBeyond32Bits)
{
    // Returns the place that the exception reports, which tells the failed calculations apart, or
    // 0 if nothing was thrown.
    auto lineOf = [](auto build) {
        try {
            build();
        } catch (const exception::OutOfRange& caught) {
            EXPECT_STREQ(caught.file(), "fq/hyx/SafeInteger");
            return caught.line();
        }
        return 0;
    };
    constexpr bool wide = sizeof(*TypeParam().begin()) == 2;
    // Adding the terminator to this length already exceeds 32 bits.
    EXPECT_EQ(lineOf([] { TypeParam(size_t(0xFFFFFFFF), 'x'); }), 122);
    if (wide) {
        // With the terminator this length still fits; it is the doubling to bytes that overflows.
        // Narrow strings have no such step, so the case is for wide ones only.
        EXPECT_EQ(lineOf([] { TypeParam(size_t(0x80000000), 'x'); }), 191);
    }
    TypeParam text("abc");
    EXPECT_EQ(lineOf([&] { text.append(0xFFFFFFFE, 'x'); }), 122);
    EXPECT_EQ(text, TypeParam("abc"));
}

TEST(StringBase, ConvertsBetweenTheWidths)
{
    const char accented[] = "caf\xE9";
    // Narrow characters map to the code points of the same value, so E9 is U+00E9. Wide characters
    // with no narrow counterpart become "?".
    EXPECT_EQ(WString(accented).view(), u"caf\u00E9");
    EXPECT_EQ(WString(accented, 3u).view(), u"caf");
    EXPECT_EQ(String(u"caf\u00E9").view(), accented);
    EXPECT_EQ(String(u"\u4E00!").view(), "?!");
    WString text(u"before");
    text = "after";
    EXPECT_EQ(text.view(), u"after");
    text = static_cast<const char*>(nullptr);
    EXPECT_TRUE(text.empty());
    EXPECT_EQ(String(WString()).capacity(), 0u);
}
