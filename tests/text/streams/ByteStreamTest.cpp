/*
 * Checks a stream over a fixed piece of text that is read, written and moved through with one
 * shared position. The text never grows: what goes past either end is done as far as possible and
 * reported as kEndOfFileErr. The iterator has no position of its own but moves the stream it was
 * made from.
 */
#include "text/streams/ByteStream.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

namespace {

// Tests the stream over text in memory. The one over files has the same interface, but other code.
TEST(StringByteStream, ReadsByteByByte)
{
    LText text("abc");
    StringByteStream stream(text.h);
    uint8_t c = 0;
    for (char expected : {'a', 'b', 'c'}) {
        EXPECT_EQ(stream.PeekCh(c), kNoErr);
        EXPECT_EQ(c, expected);
        EXPECT_EQ(stream.GetCh(c), kNoErr);
        EXPECT_EQ(c, expected);
    }
    // At the end the byte is set to 0 instead of keeping the last 'c', and the position stays at
    // 3.
    EXPECT_EQ(stream.GetCh(c), kEndOfFileErr);
    EXPECT_EQ(c, 0);
    EXPECT_EQ(stream.GetPos(), 3);
}

TEST(StringByteStream, MovesAsFarAsItCan)
{
    // Landing exactly on the end, as 1 + 2 = 3 does, is no error; going further stops at 0 or 3
    // with one. The INT32_MAX case would overflow if the distance were simply added to position 1.
    struct { int32_t from, distance, position; MgErr err; } cases[] = {
        {0, 5, 3, kEndOfFileErr}, {1, -5, 0, kEndOfFileErr}, {1, 2, 3, kNoErr}, {2, -2, 0, kNoErr},
        {1, INT32_MIN, 0, kEndOfFileErr}, {1, INT32_MAX, 3, kEndOfFileErr}};
    for (const auto& c : cases) {
        StringByteStream stream("abc", 3);
        ASSERT_EQ(stream.Move(c.from), kNoErr);
        EXPECT_EQ(stream.Move(c.distance), c.err);
        EXPECT_EQ(stream.GetPos(), c.position);
        EXPECT_EQ(stream.Remaining(), 3 - c.position);
    }
}

TEST(StringByteStream, ReadsBlocks)
{
    StringByteStream stream("abcdef", 6);
    uint8_t bytes[8] = {};
    int32_t actual = -1;
    EXPECT_EQ(stream.ReadBytes(0, &actual, bytes), kNoErr);
    EXPECT_EQ(actual, -1);
    EXPECT_EQ(stream.ReadBytes(-1, &actual, bytes), kArgErr);
    // A refused request doesn't move the position, which is why the next buffer still starts at
    // 'a'. After it 4 bytes are left for the read of 5.
    EXPECT_EQ(stream.MakeCharBuf(7), nullptr);
    EXPECT_EQ(stream.MakeCharBuf(-1), nullptr);
    EXPECT_EQ(*stream.MakeCharBuf(2), 'a');
    EXPECT_EQ(stream.ReadBytes(5, &actual, bytes), kEndOfFileErr);
    EXPECT_EQ(actual, 4);
    EXPECT_STREQ(reinterpret_cast<char*>(bytes), "cdef");
}

TEST(StringByteStream, WritesWhatFits)
{
    LText text("..........");
    StringByteStream stream(text.h);
    EXPECT_EQ(stream.PutCh('a'), kNoErr);
    EXPECT_EQ(stream.FillBytes('b', 2), kNoErr);
    EXPECT_EQ(stream.FillBytes('x', -1), kNoErr);
    // The position is now 5, so 5 of the next 6 bytes fit and 'h' is dropped.
    EXPECT_EQ(stream.Printf("%d", 42), 2);
    EXPECT_EQ(stream.WriteBytes(reinterpret_cast<const uint8_t*>("cdefgh"), 6), kEndOfFileErr);
    EXPECT_EQ(text.Str(), "abb42cdefg");
    EXPECT_EQ(stream.PutCh('x'), kEndOfFileErr);
    EXPECT_EQ(stream.Printf("%d", 42), 0);
    EXPECT_EQ(stream.Move(-2), kNoErr);
    // Two places are left after moving back, so "678" is cut to "67", and the result counts the
    // characters written, not those wanted.
    EXPECT_EQ(stream.Printf("%d", 678), 2);
    EXPECT_EQ(stream.FillBytes('x', 1), kEndOfFileErr);
    EXPECT_EQ(text.Str(), "abb42cde67");
}

TEST(StringByteStream, MayHaveNothingBehindIt)
{
    StringByteStream stream(LStrHandle(nullptr));
    uint8_t c;
    EXPECT_FALSE(stream.IsValid());
    // Without a text even a move by 0 is an error, while reading a single byte just reports the
    // end.
    EXPECT_EQ(stream.Move(0), kArgErr);
    EXPECT_EQ(stream.ReadBytes(1, nullptr, &c), kArgErr);
    EXPECT_EQ(stream.GetCh(c), kEndOfFileErr);
}

TEST(ByteStreamIterator, WalksTheStream)
{
    StringByteStream stream("abcd", 4);
    ByteStreamIterator it(stream);
    ++it;
    // Reading through the iterator doesn't move the stream: from 'b' at position 1, adding 2 leads
    // to 'd' at 3.
    EXPECT_EQ(*it, 'b');
    it += 2;
    EXPECT_EQ(*it, 'd');
    --it;
    it -= 1;
    EXPECT_EQ(*it, 'b');
    it += 9;
    EXPECT_EQ(*it, 0);
    EXPECT_EQ(stream.GetPos(), 4);
}

}  // namespace
