// Starts a list of components one after the other, and stops them in reverse order. Each component is a step
// in a table.
#pragma once
#include "core/ServiceRegistry.h"
#include <functional>
#include <iterator>
#include <vector>

enum OnStartError : int32_t {
    kStopStart,   // the whole start fails
    kGoOn,        // the failure is reported, and the start continues without this step
};

struct StartStep {
    const char* name;
    std::function<MgErr()> start;
    std::function<void()> stop = nullptr;  // null if there is nothing to stop
    OnStartError onError = kStopStart;
    const IServiceObject* service = nullptr;  // service whose dependencies must have started before this step; may be null
};
StartStep ServiceStep(IServiceObject* service, OnStartError onError = kStopStart);

// Makes a vector of steps from an array. Moves the steps, because copying their functions would generate code
// for each one.
template <size_t kCount> std::vector<StartStep> StartTable(StartStep (&&steps)[kCount])
{
    return {std::make_move_iterator(steps), std::make_move_iterator(steps + kCount)};
}

class StartSequence {
public:
    explicit StartSequence(std::vector<StartStep> steps) : m_steps(std::move(steps)) { m_started.reserve(m_steps.size()); }

    // Returns the error of the step that stopped the start; FailedStep names it. The steps that started
    // before it remain started.
    [[nodiscard]] MgErr Start();
    void Stop();  // stops the steps that have started, the newest first
    const char* FailedStep() const { return m_failed; }
    MgErr Error() const { return m_error; }

private:
    std::vector<StartStep> m_steps;
    std::vector<const StartStep*> m_started;
    const char* m_failed = nullptr;
    MgErr m_error = kNoErr;
};
