// The values of a feed that wait for a reader. They are made by modules/fqfl.c.
#include "variables/feeds/FeedlinkBuffer.h"
#include "support/DebugLines.h"
#include "support/Places.h"
#include "support/TempRoot.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "variables/feeds/FeedModule.h"
#include <gtest/gtest.h>

namespace {

class FeedBuffers : public testing::TestWithParam<bool> {
    AlignedTypes m_types;  // has to be the first member
    TempRoot m_root;

protected:
    void SetUp() override
    {
        std::filesystem::create_directories(m_root.HostPath() / "c/fq-rt/system");
        if (GetParam())
            std::filesystem::copy_file(TEST_MODULES "/fqfl.out", m_root.HostPath() / "c/fq-rt/system/fqfl.out");
        EXPECT_EQ(gFeedModule.Get() != nullptr, GetParam());
        m_buffer = CreateFeedlinkBuffer();
    }
    void TearDown() override
    {
        m_buffer.reset();
        EndFeedModule();
        gFeedModule.Unload();
    }
    void Bring(double number)
    {
        JqVariant value;
        ASSERT_EQ(value.SetContents(&number, GetfD()), kNoErr);
        IFlexData* own = nullptr;
        if (GetParam()) {
            ASSERT_EQ(gFeedModule.Get()->create(&own, 0), 0);
            ASSERT_EQ(own->SetFlexData(&value), 0);
        }
        m_buffer->Enqueue(own ? *own : value);
        if (own)
            (void)gFeedModule.Get()->deleteValue(own, 0);
    }
    // Checks that the buffer has no value. The module can't represent an empty value itself.
    void ExpectNothing()
    {
        JqVariant value;
        EXPECT_EQ(m_buffer->Peek(&value), kNoErr);
        EXPECT_EQ(value.IsEmpty(), GetParam());
        m_buffer->Dequeue();
    }
    double Take(JqVariant* value)
    {
        double number = -1;
        EXPECT_EQ(m_buffer->Peek(value), kNoErr);
        m_buffer->Dequeue();
        EXPECT_EQ(value->GetContents(&number, GetfD()), kNoErr);
        return number;
    }
    double Take()
    {
        JqVariant value;
        return Take(&value);
    }

    std::unique_ptr<FeedlinkBuffer> m_buffer;
};

TEST_P(FeedBuffers, KeepTheLastValue)
{
    EXPECT_FALSE(m_buffer->FreshDataAvailable());
    ExpectNothing();
    Bring(1);
    Bring(2);
    EXPECT_TRUE(m_buffer->FreshDataAvailable());
    EXPECT_EQ(Take(), 2);
    EXPECT_FALSE(m_buffer->FreshDataAvailable());
    EXPECT_EQ(Take(), 2);
    m_buffer->Reset(true);
    ExpectNothing();
}

INSTANTIATE_TEST_SUITE_P(Module, FeedBuffers, testing::Bool(), [](const auto& info) { return info.param ? "Loaded" : "Missing"; });

using FlexBuffers = FeedBuffers;

TEST_P(FlexBuffers, KeepAsManyAsTheyMay)
{
    m_buffer->ResetConstraints(1000, 3, true);
    for (int i = 1; i <= 4; i++)
        Bring(i);
    EXPECT_EQ(m_buffer->GetNumSamples(), 3);
    const int32_t size = m_buffer->GetNumBytes() / 3;
    JqVariant value;
    EXPECT_EQ(Take(&value), 2);
    double used = 0;
    const auto* const inner = *static_cast<JqVariant**>(value.GetData());
    EXPECT_EQ(inner->GetAttribute("Utilization (Packets)", &used, GetfD()), kNoErr);
    EXPECT_DOUBLE_EQ(used, 2.0 / 3);
    EXPECT_EQ(Take(), 3);
    EXPECT_EQ(Take(), 4);
    EXPECT_EQ(Take(), 4);
    EXPECT_EQ(m_buffer->GetNumSamples(), 1);

    m_buffer->ResetConstraints(size - 1, 3, false);
    Bring(5);
    Bring(6);
    EXPECT_EQ(m_buffer->GetNumSamples(), 1);
    EXPECT_EQ(Take(), 6) << "a value larger than the buffer must be kept if it is the only one";
}

INSTANTIATE_TEST_SUITE_P(Module, FlexBuffers, testing::Values(true), [](const auto&) { return "Loaded"; });

}  // namespace
