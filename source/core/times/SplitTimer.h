// A time limit shared by the steps of an operation: each step may wait for the time that is left.
#pragma once
#include "core/Types.h"

class SplitTimer {
public:
    static constexpr uint32_t kEndless = 0xFFFFFFFF;

    explicit SplitTimer(uint32_t timeoutMs) { Start(timeoutMs); }
    void Start(uint32_t timeoutMs);
    void Stop() { m_isRunning = false; }
    bool IsRunning() const { return m_isRunning; }
    // Returns milliseconds, or -1 for no limit. A stopped timer reports an error and returns 0.
    int32_t TimeLeft() const;
    bool HasTimeLeft() const { return TimeLeft() != 0; }

private:
    uint32_t m_isRunning;  // compiled programs reserve memory for these three words
    uint32_t m_start, m_duration;
};
