// Work that has to wait until an operation, and whatever it is nested in, is over: loading a unit, say. One thread.
#pragma once
#include <cstdint>
#include <functional>
#include <vector>

class DeferredActionAgent {
public:
    void Begin() { m_count++; }
    // The end of the outermost operation runs the actions, in the order in which they were added. What they add waits
    // for the next such end. One that throws does not keep the others from running.
    void Finish();
    bool InProgress() const { return m_count > 0; }
    void Add(std::function<void()> action) { m_actions.push_back(std::move(action)); }

private:
    int32_t m_count = 0;
    std::vector<std::function<void()>> m_actions;
};

// Calls about program units wait while units are being loaded.
class DeferKQCalls {
public:
    DeferKQCalls() { Agent().Begin(); }
    ~DeferKQCalls() { Agent().Finish(); }
    DeferKQCalls(const DeferKQCalls&) = delete;
    DeferKQCalls& operator=(const DeferKQCalls&) = delete;

    static DeferredActionAgent& Agent();
};
