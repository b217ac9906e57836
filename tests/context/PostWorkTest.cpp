#include "components/PostWork.h"
#include "context/ContextTesting.h"

namespace {

struct Counted {
    explicit Counted(int* alive) : alive(alive) { ++*alive; }
    ~Counted() { --*alive; }
    int* const alive;
};

int32_t gSum;
void Add(uint32_t number, MgErr err, bool isOn, const int32_t* more) { gSum += int32_t(number) + err + isOn + *more; }
void End(std::unique_ptr<Counted> counted) { gSum += counted ? 1 : 0; }
bool IsOdd(uint32_t number) { return number & 1; }

}  // namespace

TEST(PostWork, GivesTheFunctionWhatWasPosted)
{
    Provided<IJQMain, TestMain> main;
    const int32_t more = 1000;
    gSum = 0;
    EXPECT_EQ(PostWork<Add>({}, 10u, MgErr(-300), true, &more), kNoErr);
    EXPECT_EQ(gSum, 0) << "posted work must not run at once";
    main.RunPosted();
    EXPECT_EQ(gSum, 711);
}

TEST(PostWork, LeavesObjectsWithTheCallerWhenNothingIsPosted)
{
    Provided<IJQMain, TestMain> main;
    int alive = 0;
    auto counted = std::make_unique<Counted>(&alive);
    main.m_refuses = true;
    EXPECT_EQ(PostWork<End>({}, std::move(counted)), kMemErr);
    ASSERT_TRUE(counted && alive == 1);
    main.m_refuses = false;
    EXPECT_EQ(PostWork<End>({}, std::move(counted)), kNoErr);
    EXPECT_TRUE(!counted && alive == 1);
    main.RunPosted();
    EXPECT_EQ(alive, 0);
}

TEST(PostWork, WaitsByTheFirstArguments)
{
    struct Kept : IJQMain {
        MgErr WPostUserProc(const PostedCall& call) override { return last = call, kNoErr; }
        int32_t Waits() const { return last.hold(last.args[0], last.args[1], last.args[2], last.args[3]); }
        PostedCall last;
    };
    Provided<IJQMain, Kept> main;
    const int32_t more = 0;
    for (const uint32_t number : {3u, 4u}) {
        EXPECT_EQ((PostWork<Add, IsOdd>({}, number, kNoErr, false, &more)), kNoErr);
        EXPECT_EQ(main.Waits(), number == 3);
    }
}
