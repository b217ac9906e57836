/*
 * Checks what the calls answer when there is no board: they return kNoErr and report the failure
 * in a status record and, where one is passed, a handle of status bits. The fixture holds both,
 * and the tests compare them byte by byte. The handle starts as null and is carried from one call
 * to the next.
 */
#include "instruments/gpib/GPIBCalls.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

namespace {

class GPIBCalls : public testing::Test {
protected:
    // The pattern covers padding too, so memcmp against an equally filled record finds any byte
    // that a call shouldn't have written.
    GPIBCalls() { memset(&m_record, 0x55, sizeof m_record); }
    ~GPIBCalls() override { DSDisposeHandle(m_bits); }
    // Checks that the call has changed the fields of the answer, and nothing else.
    void ExpectFailed(bool isLong) const
    {
        GPIBStatusRec expected;
        memset(&expected, 0x55, sizeof expected);
        expected.error = 11;
        expected.count = 0;
        expected.status = 0x8000;
        // Among the calls checked here, only the read clears longCount; after the others it must
        // still hold the pattern.
        if (isLong)
            expected.longCount = 0;
        EXPECT_EQ(memcmp(&m_record, &expected, sizeof expected), 0);
    }
    void ExpectBits() const
    {
        static constexpr uint8_t kBits[20] = {0, 0, 0, 16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
        ASSERT_EQ(DSGetHandleSize(m_bits), sizeof kBits);
        EXPECT_EQ(memcmp(*m_bits, kBits, sizeof kBits), 0);
    }

    GPIBStatusRec m_record;
    GPIBStatusBitsHandle m_bits = nullptr;
};

}  // namespace

TEST_F(GPIBCalls, AnswerThatThereIsNoBoard)
{
    EXPECT_EQ(TradGPIBClr(0, 5, &m_bits, &m_record), kNoErr);
    ExpectFailed(false);
    ExpectBits();
    uint16_t polled = 3;
    // The next call gets a handle of 4 bytes and has to bring it back to 20.
    EXPECT_EQ(DSSetHandleSize(m_bits, 4), kNoErr);
    EXPECT_EQ(TradGPIBSPoll(0, 5, &polled, &m_bits, &m_record), kNoErr);
    EXPECT_EQ(polled, 0xFFFF);
    ExpectBits();
    EXPECT_EQ(TradGPIBWait(0, 5, nullptr, 0, 0, nullptr, &m_record), kNoErr);
    ExpectFailed(false);
}

TEST_F(GPIBCalls, ThatReadGiveNoText)
{
    // Starting with old text proves that the null handle afterwards comes from the call.
    LText text("old");
    EXPECT_EQ(TradGPIBRead(0, 5, &text.h, 0, 0, 0, &m_bits, &m_record), kNoErr);
    EXPECT_EQ(text.h, nullptr);
    ExpectFailed(true);
    ExpectBits();
    LText answer("old");
    EXPECT_EQ(TradGPIBMisc(0, 0, 5, 0, &answer.h, nullptr, &m_record), kNoErr);
    EXPECT_EQ(answer.h, nullptr);
    // Either output may be null: the call before leaves out the bits, this one the text.
    EXPECT_EQ(TradGPIBMisc(0, 0, 5, 0, nullptr, &m_bits, &m_record), kNoErr);
}
