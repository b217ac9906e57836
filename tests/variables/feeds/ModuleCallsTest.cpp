#include "variables/feeds/ModuleCalls.h"
#include "core/threads/ThEvent.h"
#include "support/HeldClock.h"
#include "support/TimeLimit.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

constexpr int32_t kMany = 70;
constinit CallTurns gTurns(1);

template <class Test> bool Becomes(Test test)
{
    for (LongWait wait; !test() && wait.GoesOn();)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return test();
}

// A socket that gets its next news while it is still handling the last ones.
struct Busy {
    void Hear()
    {
        isHeard = true;
        if (*goesOn)
            calls->Add([this] { Hear(); });
    }
    const std::atomic<bool>* goesOn;
    std::shared_ptr<ModuleCalls> calls = ModuleCalls::New(gTurns);
    std::atomic<bool> isHeard = false;
};

TEST(ModuleCalls, TakeTurns)
{
    std::atomic<bool> goesOn = true;
    std::vector<std::unique_ptr<Busy>> all;
    for (int32_t i = 0; i < kMany; i++) {
        all.push_back(std::make_unique<Busy>(&goesOn));
        all.back()->Hear();
        all.back()->isHeard = false;
    }
    EXPECT_TRUE(Becomes([&] { return std::ranges::all_of(all, [](const auto& each) { return each->isHeard.load(); }); }));
    goesOn = false;
    EXPECT_TRUE(AwaitModuleCalls());
}

TEST(ModuleCalls, ReachAModuleOneAtATime)
{
    std::atomic<int32_t> inside = 0, made = 0;
    std::atomic<bool> isAlone = true;
    {
        const HeldClock clock;  // on a busy machine, a call may take any time
        for (int32_t i = 0; i < kMany; i++)
            ModuleCalls::New(gTurns)->Add([&] {
                if (inside++)
                    isAlone = false;
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                inside--;
                made++;
            });
        EXPECT_TRUE(Becomes([&] { return made == kMany; }));
    }
    EXPECT_TRUE(isAlone);
    EXPECT_TRUE(AwaitModuleCalls());
}

TEST(ModuleCalls, GoOnBesideManyThatWaitForTheirStations)
{
    std::atomic<bool> answers = false, isMade = false;
    for (int32_t i = 0; i < kMany; i++)
        ModuleCalls::New(gTurns)->Add([&] {
            while (!answers)
                ThSleep(1);
        });
    ModuleCalls::New(gTurns)->Add([&] { isMade = true; });
    EXPECT_TRUE(Becomes([&] { return isMade.load(); }));
    answers = true;
    EXPECT_TRUE(AwaitModuleCalls());
}

}  // namespace
