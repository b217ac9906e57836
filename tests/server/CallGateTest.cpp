/*
 * Checks the gate that admits calls by reference number and counts those under way. A gate is made
 * for a number, opened for one context, closed, and ended before its place can serve another
 * number. Enter gives the called data space or null, and Leave says whether it could end the call.
 */
#include "server/refs/CallGate.h"
#include "exec/dataspace/DataSpace.h"
#include <gtest/gtest.h>

namespace {

// Numbers in the form that the jar gives them. The second one is used after the first, for the same place.
constexpr uint32_t kPlace = 0x12345, kOld = 0x00700000 | kPlace, kNew = 0x00800000 | kPlace;

class CallGateTest : public testing::Test {
protected:
    ~CallGateTest() override { m_gate->End(); }

    DataSpace m_called{};
    // These pointers are just two different addresses to compare; no context stands behind them.
    const JQContext* const m_own = reinterpret_cast<const JQContext*>(&m_called);
    const JQContext* const m_other = reinterpret_cast<const JQContext*>(&m_called + 1);
    CallGate* m_gate = CallGate::Make(kOld);
};

TEST_F(CallGateTest, LetsInWhoMayCallAtOnce)
{
    EXPECT_FALSE(CallGate::Enter(kOld, m_own)) << "a call was admitted before the gate was opened";
    m_gate->Open(&m_called, m_own);
    EXPECT_FALSE(CallGate::Leave(kOld)) << "a call was ended although none had begun";
    EXPECT_FALSE(CallGate::Enter(kOld, m_other));
    EXPECT_FALSE(CallGate::Enter(kOld, nullptr));
    EXPECT_FALSE(CallGate::Enter(kNew, m_own));
    EXPECT_FALSE(CallGate::Enter(0, m_own));
    EXPECT_EQ(CallGate::Enter(kOld, m_own), &m_called);
    EXPECT_EQ(CallGate::Enter(kOld, m_own), &m_called);
    EXPECT_TRUE(CallGate::Leave(kOld));
    // Two calls entered and one left.
    EXPECT_EQ(m_gate->Calls(), 1u);
    m_gate->Close();
    EXPECT_FALSE(CallGate::Enter(kOld, m_own));
    EXPECT_FALSE(CallGate::Leave(kOld)) << "after Close, a call must end by EndCall: it may be the last one, for which another thread waits";
    EXPECT_EQ(m_gate->EndCall(), 0u);
}

// A program that was stopped during its call may still have the old number.
TEST_F(CallGateTest, KnowsNothingOfTheReferenceBefore)
{
    m_gate->Open(&m_called, m_own);
    EXPECT_TRUE(CallGate::Enter(kOld, m_own));
    m_gate->End();
    // 0x00712345 and 0x00812345 share the place 0x12345, so the same gate comes back under a new
    // number.
    ASSERT_EQ(CallGate::Make(kNew), m_gate);
    m_gate->Open(&m_called, m_own);
    EXPECT_TRUE(CallGate::Enter(kNew, m_own));
    EXPECT_FALSE(CallGate::Leave(kOld));
    EXPECT_FALSE(CallGate::Enter(kOld, m_own));
    // The stale Leave must not end the new reference's call, or the count would be 0 here.
    EXPECT_EQ(m_gate->Calls(), 1u);
}

TEST_F(CallGateTest, StaysWhatItIsWithTooManyCalls)
{
    // Fills the count to its limit, where AddCall refuses instead of wrapping round to 0.
    while (m_gate->AddCall()) {
    }
    const uint32_t most = m_gate->Calls();
    m_gate->Open(&m_called, m_own);
    EXPECT_FALSE(CallGate::Enter(kOld, m_own));
    EXPECT_EQ(m_gate->Calls(), most);
    // One call less makes room for exactly the next Enter.
    EXPECT_TRUE(CallGate::Leave(kOld));
    EXPECT_TRUE(CallGate::Enter(kOld, m_own));
}

}  // namespace
