#include "../connection/PanelFixture.h"
#include "panels/asking/FPAsyncRef.h"

namespace {

class Question final : public FPAsyncRef {
public:
    explicit Question(std::string* told) : FPAsyncRef(nullptr), m_told(*told) {}
    void Finish() override { m_told += m_isCancelled ? "cancelled" : "answered"; }

private:
    std::string& m_told;
};

class FPAsyncRefTest : public PanelTest {};

}  // namespace

// A stopped program cancels its question. By then, the question may have been answered, and another one be waiting: that one must stay.
TEST_F(FPAsyncRefTest, IsCancelledByItsOwnNumberOnly)
{
    ConnectAndAskIn();
    FPAsyncRefList& questions = AllFPConnections()[0]->questions;
    std::string first, second, third;
    uint32_t answered = 0, next = 0, unwanted = 0;
    ASSERT_EQ(questions.Add(std::make_unique<Question>(&first), &answered), kNoErr);
    KillFPAsyncRef(answered);
    questions.Finish(answered);
    ASSERT_EQ(questions.Add(std::make_unique<Question>(&second), &next) | questions.Add(std::make_unique<Question>(&third), &unwanted), kNoErr);
    KillFPAsyncRef(unwanted);
    RunLoop();
    questions.FinishAll();
    EXPECT_EQ(first, "answered");
    EXPECT_EQ(second, "answered");
    EXPECT_EQ(third, "cancelled");
}
