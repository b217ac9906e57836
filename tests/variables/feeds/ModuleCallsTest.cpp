#include "variables/feeds/ModuleCalls.h"
#include "core/threads/ThEvent.h"
#include "support/TimeLimit.h"
#include <atomic>
#include <gtest/gtest.h>
#include <vector>

namespace {

// A socket whose next news are there before it has heard the last ones.
struct Busy {
    void Hear()
    {
        isHeard = true;
        if (*goesOn)
            calls->Add([this] { Hear(); });
    }
    const std::atomic<bool>* goesOn;
    std::shared_ptr<ModuleCalls> calls = ModuleCalls::New(ModuleCalls::kOften);
    std::atomic<bool> isHeard = false;
};

TEST(ModuleCalls, TakeTurnsWhenThereAreMoreThanThreads)
{
    constexpr int32_t kMoreThanThreads = 70;
    std::atomic<bool> goesOn = true;
    std::vector<std::unique_ptr<Busy>> all;
    for (int32_t i = 0; i < kMoreThanThreads; i++) {
        all.push_back(std::make_unique<Busy>(&goesOn));
        all.back()->Hear();
        all.back()->isHeard = false;
    }
    const auto areHeard = [&] { return std::ranges::all_of(all, [](const auto& each) { return each->isHeard.load(); }); };
    for (LongWait wait; !areHeard() && wait.GoesOn();)
        ThSleep(1);
    EXPECT_TRUE(areHeard());
    goesOn = false;
    EXPECT_TRUE(AwaitModuleCalls());
}

}  // namespace
