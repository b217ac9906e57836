// Things that start one after the other and stop in reverse. What a start-up consists of is a table of steps.
#pragma once
#include "core/ServiceRegistry.h"
#include <functional>
#include <iterator>
#include <vector>

enum OnStartError : int32_t {
    kStopStart,   // the start has failed
    kGoOn,        // the engine can do without; the failure is reported
};

struct StartStep {
    const char* name;
    std::function<MgErr()> start;
    std::function<void()> stop = nullptr;  // none: there is nothing to stop
    OnStartError onError = kStopStart;
    const IServiceObject* service = nullptr;  // whose dependencies have to stand before it; null: none
};
StartStep ServiceStep(IServiceObject* service, OnStartError onError = kStopStart);

// A table as it is written down. The steps move into it: a copy of each procedure would run code of its own.
template <size_t kCount> std::vector<StartStep> StartTable(StartStep (&&steps)[kCount])
{
    return {std::make_move_iterator(steps), std::make_move_iterator(steps + kCount)};
}

class StartSequence {
public:
    explicit StartSequence(std::vector<StartStep> steps) : m_steps(std::move(steps)) { m_started.reserve(m_steps.size()); }

    // The error of the step that stopped the start, which FailedStep names. What had started is still up.
    [[nodiscard]] MgErr Start();
    void Stop();  // the steps that started, newest first
    const char* FailedStep() const { return m_failed; }
    MgErr Error() const { return m_error; }

private:
    std::vector<StartStep> m_steps;
    std::vector<const StartStep*> m_started;
    const char* m_failed = nullptr;
    MgErr m_error = kNoErr;
};
