/*
 * Exercises a byte buffer whose copies share one block until one of them is changed, and two
 * helpers that work on bytes: a text encoding and a reversing copy. Bytes gives a view into the
 * buffer's block, so it has to be compared before the buffer changes again.
 */
#include "hyx/AutoBuffer.h"
#include "hyx/BinaryText.h"
#include <gtest/gtest.h>
#include <string_view>
#include <vector>

using namespace fq::hyx;

static std::string_view Bytes(const AutoBuffer& buffer)
{
    return {reinterpret_cast<const char*>(buffer.data()), buffer.size()};
}

TEST(AutoBuffer, GrowsByATenthAndAtLeast128Bytes)
{
    std::vector<char> bytes(5000, 'x');
    AutoBuffer buffer;
    EXPECT_EQ(buffer.data(), nullptr);
    buffer.append(nullptr, 0);
    EXPECT_EQ(buffer.capacity(), 0u);
    buffer.append(bytes.data(), 100);
    // The spare room is the larger of 128 bytes and a tenth of the new size: 100 + 128 = 228, and
    // below 2000 + 200 = 2200, which the last append fills exactly.
    EXPECT_EQ(buffer.capacity(), 228u);
    buffer.append(bytes.data(), 1900);
    EXPECT_EQ(buffer.capacity(), 2200u);
    buffer.append(bytes.data(), 200);
    EXPECT_EQ(buffer.capacity(), 2200u);
    EXPECT_EQ(buffer.size(), 2200u);
}

TEST(AutoBuffer, NeverWritesWhatOthersShare)
{
    AutoBuffer first("abc", 3), second(first), third;
    third = second;
    EXPECT_EQ(first.data(), third.data());
    second.append("d", 1);
    EXPECT_EQ(Bytes(first), "abc");
    EXPECT_EQ(Bytes(second), "abcd");
    EXPECT_EQ(first.data(), third.data());
    first = AutoBuffer();
    third.append("e", 1);  // this buffer is the last user of its block, which has room
    EXPECT_EQ(Bytes(third), "abce");
    // The source lies in the block being extended, so it must stay readable until it is copied.
    // Seven doublings in all turn 4 bytes into 512.
    third.append(third.data(), third.size());
    for (int i = 0; i < 6; ++i)
        third.append(third.data(), third.size());  // has to move to a larger block at some point
    EXPECT_EQ(third.size(), 512u);
    EXPECT_EQ(Bytes(third).substr(508), "abce");
}

TEST(BinaryText, HasSixBitsACharacter)
{
    struct Case { std::string_view bytes, text; };
    // A character is its six bits plus 0x21. The byte FF gives 111111 and 110000, so 63 and 48
    // become "`" and "Q"; missing low bits are zero.
    for (auto [bytes, expected] : {Case{"", ""}, Case{{"\0\0\0", 3}, "!!!!"}, Case{"\xFF", "`Q"},
                                   Case{"\xFF\xFF", "``]"}, Case{"Man", "47&O"}, Case{"ManM", "47&O41"}}) {
        String text;
        EncodeBinaryText(text, bytes.data(), bytes.size());
        EXPECT_EQ(text.view(), expected);
        AutoBuffer decoded("old", 3);
        DecodeBinaryText(decoded, text);
        EXPECT_EQ(Bytes(decoded), bytes);
    }
    AutoBuffer decoded;
    // A fifth character alone carries six bits, too few for a byte, and is dropped.
    DecodeBinaryText(decoded, "47&O!");
    EXPECT_EQ(Bytes(decoded), "Man");
}

TEST(CopyReversed, SwapsTheByteOrder)
{
    char reversed[5] = "....";
    CopyReversed(0, reversed, "abcd");
    EXPECT_STREQ(reversed, "....");
    CopyReversed(4, reversed, "abcd");
    EXPECT_STREQ(reversed, "dcba");
}
