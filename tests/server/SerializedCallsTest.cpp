/*
 * Checks that marked calls wait while another one is in progress and that unmarked calls run at
 * once. Asked makes such calls from within each other and notes the order in which they ran and
 * the errors that came back later. A call that has to wait first returns kInProgressErr, then
 * reports its real result through a callback.
 */
#include "server/serialized/SerializedCalls.h"
#include <gtest/gtest.h>
#include <vector>

namespace {

struct Asked {
    std::vector<int32_t> order;
    std::vector<MgErr> answers;

    static void Answered(MethAsyncRef* ref, void* asked) { static_cast<Asked*>(asked)->answers.push_back(ref->err); }
    // Plays an operation of the server: it runs at once, or waits for its turn.
    MgErr Call(int32_t number, MgErr result, bool marked = true, const std::function<void()>& inside = {})
    {
        const SerializeKQServerCall guard(marked);
        // Copies inside, because a waiting call runs after its Call has returned. The number is
        // noted before inside runs, so 1 comes before 4 in the order.
        const ReplayedMethod call = [=, this](MethodOutcome*) { return order.push_back(number), inside ? inside() : void(), result; };
        if (!guard.ShouldSerialize())
            return call(nullptr);
        MethAsyncRef* later = nullptr;
        const MgErr err = SerializeMethod(nullptr, 1, {.method = number}, call, &later);
        // The waiting call doesn't run before the outer one is over, so there is still time to set
        // its callback here.
        later->cbak = Answered;
        later->uDat = this;
        return err;
    }
};

TEST(SerializedCalls, WaitForTheOneInProgress)
{
    Asked asked;
    EXPECT_EQ(asked.Call(1, kNoErr, true, [&] {
        EXPECT_EQ(asked.Call(2, kInProgressErr), kInProgressErr);
        EXPECT_EQ(asked.Call(3, kArgErr), kInProgressErr);
        EXPECT_EQ(asked.Call(4, kNoErr, false), kNoErr) << "a call that isn't serialized had to wait";
        EXPECT_TRUE(asked.answers.empty());
    }), kNoErr);
    EXPECT_EQ(asked.order, (std::vector<int32_t>{1, 4, 2, 3}));
    EXPECT_EQ(asked.answers, (std::vector<MgErr>{kFailureErr, kArgErr})) << "a call that already waited must fail when it would have to wait again";
    EXPECT_FALSE(CKQServerMethPropActive::IsKQServerMethPropActive());
}

}  // namespace
