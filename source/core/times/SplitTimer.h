// One budget of time that the steps of an operation share: each may wait for what is left of it.
#pragma once
#include "core/Types.h"

class SplitTimer {
public:
    static constexpr uint32_t kEndless = 0xFFFFFFFF;

    explicit SplitTimer(uint32_t timeoutMs) { Start(timeoutMs); }
    void Start(uint32_t timeoutMs);
    void Stop() { m_isRunning = false; }
    bool IsRunning() const { return m_isRunning; }
    int32_t TimeLeft() const;  // in milliseconds; -1: endless. A stopped one reports that, and has none
    bool HasTimeLeft() const { return TimeLeft() != 0; }

private:
    uint32_t m_isRunning;  // compiled programs keep room for the three words
    uint32_t m_start, m_duration;
};
