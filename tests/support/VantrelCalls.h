// Records the engine's calls of the stand-in for "vantrel.out", and lets some of them fail.
#pragma once
#include <gtest/gtest.h>
#include <string>
#include <vector>

struct VantrelCalls {
    static inline std::vector<std::string>* log = nullptr;  // if set, gets the name of each routine that is called
    static inline const char* failing = nullptr;            // each call of this routine fails
    static inline int code = -2503;
    static inline void (*before)(const std::string& routine) = nullptr;  // called before each routine
    static inline int left = -1;  // calls that still succeed before one fails; below 0: none will fail, or one has
};

extern "C" inline __attribute__((used)) int VantrelCalled(const char* routine)
{
    if (VantrelCalls::before)
        VantrelCalls::before(routine);
    if (VantrelCalls::log)
        VantrelCalls::log->push_back(routine);
    const bool isNamed = VantrelCalls::failing && std::string(VantrelCalls::failing) == routine;
    return isNamed || (VantrelCalls::left >= 0 && VantrelCalls::left-- == 0) ? VantrelCalls::code : 0;
}

// Runs the task with its first call of the module failing, then with its second, and so on, until none fails any more. The task
// returns whether it has succeeded.
template <class Task> void ForEachFailingVantrelCall(Task task)
{
    for (int failing = 0;; failing++) {
        VantrelCalls::left = failing;
        const bool isWell = task();
        const bool wasHit = VantrelCalls::left < 0;
        VantrelCalls::left = -1;
        EXPECT_TRUE(isWell || wasHit) << "the task failed although no call of the module did, after " << failing << " calls";
        if (!wasHit || testing::Test::HasFailure())
            return;
    }
}
