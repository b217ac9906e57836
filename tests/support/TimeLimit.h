// Ends a test that would wait for ever, so that it fails in its own name. Far longer than any machine needs.
#pragma once
#include <chrono>
#include <cstdint>
#include <unistd.h>

class TimeLimit {
public:
    explicit TimeLimit(unsigned seconds = 120) { alarm(seconds); }
    ~TimeLimit() { alarm(0); }
    TimeLimit(const TimeLimit&) = delete;
};

// For what comes soon, or not at all: the test goes on and says what there is instead. Others have to do their part meanwhile, so only
// time counts; and a machine that stood still for a minute proves nothing.
//     for (LongWait wait; !HasCome() && wait.GoesOn();) LetOthersWork();
class LongWait {
public:
    explicit LongWait(std::chrono::minutes limit = std::chrono::minutes(1)) : m_end(Clock::now() + limit) {}
    bool GoesOn() { return m_looks++ < kLooks || Clock::now() < m_end; }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr uint32_t kLooks = 1000;
    const Clock::time_point m_end;
    uint32_t m_looks = 0;
};
