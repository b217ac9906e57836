// Catches what the code under test reports on the debug stream, on every thread, until the end of the scope.
// A fatal report (severity 4) is caught like the others, so that the call which made it goes on.
#pragma once
#include "core/memory/AllocTracker.h"
#include "core/DebugStream.h"
#include <mutex>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

struct DebugLine {
    int32_t severity;
    std::string text;
    friend bool operator==(const DebugLine&, const DebugLine&) = default;
};

class DebugLines {
public:
    DebugLines() { s_current = this; SetDbgOutputHandler(Catch); }
    ~DebugLines() { SetDbgOutputHandler(nullptr); s_current = nullptr; }

    std::vector<DebugLine> Take()
    {
        std::lock_guard lock(m_lock);
        return std::exchange(m_lines, {});
    }

private:
    static void Catch(const char*, int32_t, const char*, _DebugOutputLevel level, const char* text)
    {
        // A test that makes allocations fail does not mean these.
        AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        {
            std::lock_guard lock(s_current->m_lock);
            s_current->m_lines.push_back({level, text});
        }
        gAllocRefuseProc = refuse;
    }

    static inline DebugLines* s_current;
    std::mutex m_lock;
    std::vector<DebugLine> m_lines;
};

inline void PrintTo(const DebugLine& line, std::ostream* out) { *out << line.severity << " \"" << line.text << '"'; }
