/*
 * Checks buffers that hand out pointers into memory for reading or writing, where a granted
 * request normally moves the position by its size. Most tests keep the buffer in an inner scope,
 * because its error is reported to DebugLines when it is destroyed. A buffer remembers its first
 * error, so tests reset their own variable to see it come back. Handle and string buffers also
 * pass ownership on, and their tests watch who must dispose of the memory.
 */
#include "text/streams/InputBuf.h"
#include "text/streams/OutputBuf.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <gtest/gtest.h>
#include <memory>

namespace {

const char kTen[] = "0123456789";

TEST(InputBuf, GivesWhatIsThere)
{
    DebugLines lines;
    {
        MemInputBuf buffer(kTen, 10);
        // Both variables start with values the calls must replace: a request for 0 bytes gives no
        // pointer, yet turns kIOErr into kNoErr.
        MgErr err = kIOErr;
        uint32_t actual = 99;
        EXPECT_EQ(buffer.GetDataPointer(0, err), nullptr);
        EXPECT_EQ(err, kNoErr);
        EXPECT_EQ(*buffer.GetDataPointer(8, err, nullptr, 1), '0');
        EXPECT_EQ(*buffer.GetDataPointer(8, err), '0') << "reading ahead must not change the position";
        // Eight bytes are used up, so a request for 4 gets the remaining 2. With a place for the
        // actual count a short read is no error, nor is the next one, which gets 0.
        EXPECT_EQ(*buffer.GetDataPointer(4, err, &actual), '8');
        EXPECT_EQ(actual, 2u);
        EXPECT_EQ(buffer.GetDataPointer(4, err, &actual), nullptr);
        EXPECT_EQ(actual, 0u);
        EXPECT_EQ(err, kNoErr);
        EXPECT_EQ(buffer.GetSize(), 10u);
    }
    EXPECT_TRUE(lines.Take().empty());
}

TEST(InputBuf, KeepsItsFirstError)
{
    DebugLines lines;
    {
        MemInputBuf buffer(kTen, 10);
        MgErr err = kNoErr;
        (void)buffer.GetDataPointer(8, err);
        // Without a place for the count, asking for too much is an error. Position 8 plus
        // 0xFFFFFFFF wraps around to 7 in 32 bits, so comparing that sum with 10 would let the
        // request through.
        EXPECT_EQ(buffer.GetDataPointer(0xFFFFFFFF, err), nullptr);
        EXPECT_EQ(err, kCorruptErr);
        err = kNoErr;
        EXPECT_FALSE(buffer.Has(1));
        EXPECT_EQ(buffer.GetDataPointer(1, err), nullptr) << "after an error the buffer must give no further data, although two bytes are left";
        EXPECT_EQ(err, kCorruptErr);
        EXPECT_EQ(buffer.GetBytesRead(), 8u);
        EXPECT_EQ(buffer.GetSize(), 0u);
    }
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "MemInputBuf finished with 74 error"}}));
}

TEST(InputBuf, IsEmptyWithoutDataOrLength)
{
    EXPECT_EQ(MemInputBuf(nullptr, 5).GetSize(), 0u);
    // From 0xFFFFFFE0 there are 32 bytes left in a 32-bit address space. The length is cut to 23,
    // so the end is 0xFFFFFFF7 and doesn't wrap around.
    EXPECT_EQ(MemInputBuf(reinterpret_cast<void*>(0xFFFFFFE0), INT32_MAX).GetSize(), 23u);
    std::unique_ptr<InputBuf> buffer(NewMemInputBuf(kTen, 0));
    EXPECT_EQ(buffer->GetSize(), 0u);
}

TEST(InputBuf, OwnsAText)
{
    LText text("abc");
    // The buffer takes the string over and sets text.h to null, so a copy is needed to see later
    // that the handle was disposed of.
    LStrHandle h = text.h;
    MgErr err = kNoErr;
    {
        LStrInputBuf buffer(&text.h);
        EXPECT_EQ(text.h, nullptr);
        EXPECT_EQ(buffer.GetSize(), 3u);
        EXPECT_EQ(*buffer.GetDataPointer(3, err), 'a');
    }
    EXPECT_FALSE(DSIsValidHandle(h));

    DebugLines lines;
    {
        LStrInputBuf buffer(&text.h);
        EXPECT_EQ(buffer.GetSize(), 0u);
        EXPECT_EQ(buffer.GetDataPointer(1, err), nullptr);
        EXPECT_EQ(err, kArgErr);
    }
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "LStrInputBuf finished with 1 error"}}));
}

TEST(OutputBuf, RefusesWhatDoesNotFit)
{
    DebugLines lines;
    {
        uint8_t block[12] = {};
        StaticOutputBuf buffer(block, 10);
        MgErr err = kNoErr;
        EXPECT_EQ(buffer.GetDataPointer(8, err), block);
        EXPECT_EQ(buffer.GetDataPointer(0xFFFFFFFC, err), nullptr) << "a size that wraps around to 4 was accepted";
        EXPECT_EQ(err, kCorruptErr);
        err = kNoErr;
        EXPECT_FALSE(buffer.Has(1));
        EXPECT_EQ(buffer.GetDataPointer(1, err), nullptr);
        EXPECT_EQ(err, kCorruptErr);
        EXPECT_EQ(buffer.GetBytesWritten(), 8u);
    }
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "StaticOutputBuf finished with 74 error"}}));
}

// A number that is written across the last address would continue at address 0.
TEST(OutputBuf, EndsBeforeTheLastAddress)
{
    const StaticOutputBuf buffer(reinterpret_cast<void*>(0xFFFFFFE0), INT32_MAX);
    EXPECT_TRUE(buffer.Has(23));
    EXPECT_FALSE(buffer.Has(24));
}

// Returns the size of the handle behind a buffer, which only the memory manager knows.
uint32_t RoomAfter(uint32_t first, uint32_t request)
{
    HandleOutputBuf buffer(first);
    MgErr err = kNoErr;
    uint8_t* data = buffer.GetDataPointer(request, err);
    EXPECT_EQ(err, kNoErr);
    // The first request starts at the beginning of the block, so its pointer leads back to the
    // handle. The pointer of a later request would not.
    UHandle h = DSRecoverHandle(data);
    return h ? DSGetHandleSize(h) : 0;
}

TEST(OutputBuf, GrowsInSteps)
{
    // The results fit a reserve of a quarter of the request, kept between 256 and 4096 bytes: 10 +
    // 256, 4000 + 1000 and 20000 + 4096. A handle that is large enough from the start stays as it
    // is.
    EXPECT_EQ(RoomAfter(0, 10), 266u);
    EXPECT_EQ(RoomAfter(0, 4000), 5000u);
    EXPECT_EQ(RoomAfter(0, 20000), 24096u);
    EXPECT_EQ(RoomAfter(10, 10), 10u);
}

TEST(OutputBuf, HandsItsHandleOut)
{
    HandleOutputBuf buffer(100);
    MgErr err = kNoErr;
    memcpy(buffer.GetDataPointer(3, err), "abc", 3);
    // With false the buffer keeps the handle and goes on using it, but trims it to the 3 bytes
    // written. The next request must therefore enlarge it and keep those bytes.
    UHandle h = buffer.GetHandle(false);
    EXPECT_EQ(DSGetHandleSize(h), 3u);
    memcpy(buffer.GetDataPointer(300, err), "def", 3);
    EXPECT_EQ(buffer.GetHandle(true), h);
    EXPECT_EQ(DSGetHandleSize(h), 303u);
    EXPECT_EQ(memcmp(*h, "abcdef", 6), 0);
    EXPECT_EQ(buffer.GetBytesWritten(), 303u);

    // Once the handle is given away, the buffer refuses further requests and the test has to
    // dispose of the handle itself.
    DebugLines lines;
    EXPECT_EQ(buffer.GetDataPointer(1, err), nullptr);
    EXPECT_EQ(err, kArgErr);
    EXPECT_EQ(buffer.GetHandle(true), nullptr);
    EXPECT_TRUE(DSIsValidHandle(h));
    DSDisposeHandle(h);
}

// Callers use the handle's size as the length of the data.
TEST(OutputBuf, GivesNothingElseWhileHandlesNeverShrink)
{
    MemSetCheckHighWaterMarks(1);
    HandleOutputBuf buffer(100);
    MgErr err = kNoErr;
    memcpy(buffer.GetDataPointer(3, err), "abc", 3);
    const UHandle h = buffer.GetHandle(true);
    EXPECT_EQ(std::string(*h, *h + DSGetHandleSize(h)), "abc");
    // Nothing else here resets this setting, so it has to be switched off before the test ends.
    MemSetCheckHighWaterMarks(0);
    DSDisposeHandle(h);
}

TEST(OutputBuf, WritesAText)
{
    MgErr err = kNoErr;
    LText result;
    {
        LStrOutputBuf buffer(nullptr, 0);
        uint8_t* data = buffer.GetDataPointer(5, err);
        EXPECT_EQ(DSGetHandleSize(DSRecoverHandle(data - kLStrHeader)), 4100u);
        memcpy(data, "hello", 5);
        result.h = buffer.GetLStrHandle(true);
    }
    EXPECT_EQ(result.Str(), "hello");
    EXPECT_TRUE(result.IsTight());

    LStrHandle kept;
    {
        // The buffer takes over the existing string and writes from its start: the count becomes
        // 2, and the rest of "hello" doesn't count. Setting result.h to null leaves the buffer as
        // the only owner.
        LStrOutputBuf buffer(result.h, 0);
        result.h = nullptr;
        memcpy(buffer.GetDataPointer(2, err), "HE", 2);
        kept = buffer.GetLStrHandle(false);
        EXPECT_EQ((*kept)->cnt, 2);
    }
    EXPECT_FALSE(DSIsValidHandle(kept)) << "the buffer must dispose of a string that it still owns";
}

TEST(OutputBuf, ReportsMissingMemory)
{
    DebugLines lines;
    ForEachFailingAllocation([&] {
        MgErr err = kNoErr;
        {
            // Room for 4 bytes is too little for 2000, so both the first allocation and the
            // enlargement can fail. Either way nothing may count as written.
            HandleOutputBuf buffer(4);
            (void)buffer.GetDataPointer(2000, err);
            EXPECT_EQ(buffer.GetBytesWritten(), err ? 0u : 2000u);
        }
        if (err) {
            EXPECT_EQ(lines.Take().back(), (DebugLine{kDPrintf, "HandleOutputBuf finished with 2 error"}));
        }
        return !err;
    });
}

}  // namespace
