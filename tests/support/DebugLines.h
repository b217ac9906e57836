// Catches the reports of the code under test on the debug stream, from all threads, until the end of the scope.
// Fatal reports (severity 4) are caught like the others, so the call that made them goes on.
#pragma once
#include "core/memory/AllocTracker.h"
#include "core/DebugStream.h"
#include "support/PortsTold.h"
#include <cstdlib>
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
        const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        std::vector<DebugLine> lines;
        {
            std::lock_guard lock(m_lock);
            for (const Note& note : m_notes)
                lines.push_back({note.severity, note.text.c_str()});
            m_notes.clear();
        }
        gAllocRefuseProc = refuse;
        return lines;
    }

    static const PortsTold& Ports() { return s_current->m_ports; }  // includes ports from lines that were taken already

private:
    // Allocates without the engine's operators. Tests that let allocations fail don't mean these notes, and other threads write notes, too: if
    // one of them switched the failures off, it would do so for all threads.
    template <class T> struct PlainMemory {
        using value_type = T;
        PlainMemory() = default;
        template <class Other> PlainMemory(const PlainMemory<Other>&) {}
        T* allocate(size_t count) { return static_cast<T*>(std::malloc(count * sizeof(T))); }
        void deallocate(T* block, size_t) { std::free(block); }
        bool operator==(const PlainMemory&) const { return true; }
    };
    struct Note {
        int32_t severity;
        std::basic_string<char, std::char_traits<char>, PlainMemory<char>> text;
    };

    static void Catch(const char*, int32_t, const char*, _DebugOutputLevel level, const char* text)
    {
        std::lock_guard lock(s_current->m_lock);
        s_current->m_notes.push_back({level, text});
        s_current->m_ports.Note(text);
    }

    static inline DebugLines* s_current;
    std::mutex m_lock;
    std::vector<Note, PlainMemory<Note>> m_notes;
    PortsTold m_ports;
};

inline uint16_t PortForHosts(size_t before = 0) { return DebugLines::Ports().Of(PortsTold::kHosts, before); }
inline uint16_t PortForCallers(size_t before = 0) { return DebugLines::Ports().Of(PortsTold::kCallers, before); }
inline uint16_t PortForDebuggers() { return DebugLines::Ports().Of(PortsTold::kDebuggers, 0); }

inline void PrintTo(const DebugLine& line, std::ostream* out) { *out << line.severity << " \"" << line.text << '"'; }
