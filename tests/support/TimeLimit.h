// Ends a test that would wait for ever, so that the failure is reported for this test. The limit is far longer than any machine needs.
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

// For a condition that soon becomes true, or never: after the wait, the test goes on and shows what is there instead. Other threads have to
// work meanwhile, so the time counts, but also the number of looks: the machine itself may have stood still for a minute.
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
