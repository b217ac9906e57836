// Queues between the clumps of compiled units, in the whole engine.
#include "app/RunningEngine.h"
#include "objects/IsARefnum.h"
#include "types/kinds/refnums/RefnumKinds.h"

namespace {

enum ExchangeTerminal : int32_t { kCount, kEnd, kQueue, kTotal, kTimeouts, kReleased };

class QueuesRunTest : public RunningEngine {
protected:
    static bool IsQueue(uint32_t refnum) { return CallIsARefnumFunction(kRefQueue, GetMyComputerJQContext(), int32_t(refnum), 0); }
};

}  // namespace

TEST_F(QueuesRunTest, LoopsHandEachOtherElementsAndWait)
{
    Gexon* const unit = Load("exchange.kq");
    for (const int32_t count : {5, 1000, 0x4000}) {
        Set(unit, kCount, count);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kTotal), count);
        EXPECT_EQ(Get(unit, kTimeouts), 1);
        EXPECT_EQ(Get(unit, kReleased), 1);
        EXPECT_FALSE(IsQueue(Get<uint32_t>(unit, kQueue)));
    }
    RemoveUnit(unit);
}

TEST_F(QueuesRunTest, AStoppedProgramWaitsNoLongerAndLeavesNoQueue)
{
    Gexon* const unit = Load("exchange.kq");
    Set<uint8_t>(unit, kEnd, 0);
    Set(unit, kCount, 10);
    for (int round = 0; round < 3; round++) {
        Set(unit, kTimeouts, 0);
        ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        RunUntil([=] { return Get(unit, kTimeouts) == 1; });
        EXPECT_TRUE(IsQueue(Get<uint32_t>(unit, kQueue)));
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        EXPECT_FALSE(IsQueue(Get<uint32_t>(unit, kQueue)));
    }
    RemoveUnit(unit);
}
