#include "core/memory/MemoryManager.h"
#include "services/queues/CircularJQDataBuffer.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "text/strings/LString.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <string>

namespace {

// The elements are strings. As each has a handle, leaks and double releases are noticed.
class CircularJQDataBufferTest : public testing::Test {
protected:
    static MgErr Add(CircularJQDataBuffer& buffer, const std::string& text, bool atBack = true, std::string* back = nullptr, uint8_t* overflow = nullptr)
    {
        LStrHandle handle = nullptr;
        EXPECT_EQ(SetLStrHandleText(&handle, text.data(), int32_t(text.size())), kNoErr);
        const MgErr err = buffer.Insert(&handle, atBack, overflow);
        const std::string left = Take(handle);
        if (back)
            *back = left;
        return err;
    }
    static std::string Take(LStrHandle handle)
    {
        const std::string text(reinterpret_cast<const char*>(LHStrBuf(handle)), size_t(LHStrLen(handle)));
        DSDisposeHandle(handle);
        return text;
    }
    static std::string All(CircularJQDataBuffer& buffer, bool keep = true)
    {
        UHandle array = nullptr;
        const MgErr err = buffer.GetAll(GNullTD(), &array, keep);
        EXPECT_TRUE(!err || (err == kBufferEmptyErr && !array));
        std::string texts;
        const auto count = array ? *reinterpret_cast<int32_t*>(*array) : 0;
        for (int32_t i = 0; i < count; i++)
            texts += Take(reinterpret_cast<LStrHandle*>(*array)[i + 1]);
        DSDisposeHandle(array);
        return texts;
    }

    DebugLines m_lines;
    const ElementType m_type{GetStringTD(), nullptr};
};

}  // namespace

TEST_F(CircularJQDataBufferTest, KeepsItsOrderWhileItGrows)
{
    CircularJQDataBuffer buffer(3, -1, m_type, false);
    for (const char* const text : {"x", "b", "c"})
        EXPECT_EQ(Add(buffer, text), kNoErr);
    EXPECT_EQ(buffer.Remove(nullptr, false), kNoErr);
    for (const char* const text : {"d", "e"})  // "d" takes the place of "x"
        EXPECT_EQ(Add(buffer, text), kNoErr);
    EXPECT_EQ(Add(buffer, "a", false), kNoErr);
    EXPECT_EQ(All(buffer), "abcde");
    LStrHandle copy = nullptr;
    EXPECT_EQ(buffer.Remove(&copy, true), kNoErr);
    EXPECT_EQ(Take(copy), "a");
    EXPECT_EQ(All(buffer, false), "abcde");
    EXPECT_EQ(buffer.Count(), 0);
    EXPECT_EQ(All(buffer), "");
}

TEST_F(CircularJQDataBufferTest, AtItsLimitItRefusesOrReplaces)
{
    const struct { bool lossy, wantsFlag, atBack; MgErr err; const char *all, *back; } cases[] = {
        {false, false, true, kBufferFullErr, "ABC", "D"},
        {true, false, true, kNoErr, "BCD", "A"},
        {false, true, true, kNoErr, "BCD", "A"},
        {true, true, false, kNoErr, "DAB", "C"},
    };
    for (const auto& c : cases) {
        CircularJQDataBuffer buffer(9, 3, m_type, c.lossy);
        for (const char* const text : {"A", "B", "C"})
            EXPECT_EQ(Add(buffer, text), kNoErr);
        std::string back;
        uint8_t overflow = 0;
        EXPECT_EQ(Add(buffer, "D", c.atBack, &back, c.wantsFlag ? &overflow : nullptr), c.err);
        EXPECT_EQ(overflow, c.wantsFlag);
        EXPECT_EQ(back, c.back);
        EXPECT_EQ(All(buffer), c.all);
    }
}

TEST_F(CircularJQDataBufferTest, WithoutMemoryNothingIsLost)
{
    ForEachFailingAllocation([&] {
        CircularJQDataBuffer buffer(1, -1, m_type, false);
        std::string expected;
        MgErr err = kNoErr;
        for (const char* const text : {"a", "b", "c"}) {
            LStrHandle handle = nullptr;
            if ((err = SetLStrHandleText(&handle, text, 1)))
                break;
            err = buffer.Insert(&handle, true);
            EXPECT_EQ(Take(handle), err ? text : "");
            if (err)
                break;
            expected += text;
        }
        UHandle array = nullptr;
        const MgErr failure = buffer.GetAll(GNullTD(), &array, true);
        for (int32_t i = 0; array && i < *reinterpret_cast<int32_t*>(*array); i++)
            DSDisposeHandle(reinterpret_cast<LStrHandle*>(*array)[i + 1]);
        DSDisposeHandle(array);
        std::string left;
        for (LStrHandle text = nullptr; buffer.Remove(&text, false) == kNoErr; text = nullptr)
            left += Take(text);
        EXPECT_EQ(left, expected);
        return !err && !failure;
    });
}

TEST_F(CircularJQDataBufferTest, ALimitOfZeroIsNone)
{
    CircularJQDataBuffer buffer(1, 0, {GetiL(), nullptr}, true);
    EXPECT_EQ(buffer.Maximum(), -1);
    for (int32_t i = 0; i < 5000; i++) {
        int32_t value = i;
        ASSERT_EQ(buffer.Insert(&value, true), kNoErr);
    }
    EXPECT_EQ(buffer.Count(), 5000);
}

TEST_F(CircularJQDataBufferTest, EndsWithAllThatItHolds)
{
    const LeakCheck leaks(0);
    CircularJQDataBuffer buffer(10, 100, m_type, true);
    for (int32_t i = 0; i < 150; i++)
        EXPECT_EQ(Add(buffer, "text"), kNoErr);
}
