// Work that has to wait until an operation and all operations around it have ended, such as loading a unit. For use
// by one thread.
#pragma once
#include <cstdint>
#include <functional>
#include <vector>

class DeferredActionAgent {
public:
    void Begin() { m_count++; }
    // Ends an operation. The end of the outermost operation runs the actions in the order in which they were added.
    // Actions added meanwhile wait for the next such end. If an action throws, the others still run.
    void Finish();
    bool InProgress() const { return m_count > 0; }
    void Add(std::function<void()> action) { m_actions.push_back(std::move(action)); }

private:
    int32_t m_count = 0;
    std::vector<std::function<void()>> m_actions;
};

// Delays calls about program units while units are being loaded.
class DeferKQCalls {
public:
    DeferKQCalls() { Agent().Begin(); }
    ~DeferKQCalls() { Agent().Finish(); }
    DeferKQCalls(const DeferKQCalls&) = delete;
    DeferKQCalls& operator=(const DeferKQCalls&) = delete;

    static DeferredActionAgent& Agent();
};
