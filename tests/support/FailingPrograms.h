// Memory runs short where programs run: on the threads of the execution systems, and on the main thread while it runs one. All others
// have enough, the test among them.
//     const FailingPrograms noMemory(5);  // the sixth allocation from now on gets nothing, whoever of them asks for it
//     RunToEnd(unit);
//     if (noMemory.HaveFailed()) ...
#pragma once
#include "core/memory/AllocTracker.h"
#include "exec/systems/ESystem.h"
#include "support/Sequences.h"
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

class FailingPrograms {
public:
    explicit FailingPrograms(int32_t after)
    {
        s_left = after;
        gAllocRefuseProc = Refuses;
    }
    // In a third of the cases, and mostly soon.
    explicit FailingPrograms(Sequence& sequence) : FailingPrograms(sequence.OneIn(3) ? int32_t(sequence.Below(1u << sequence.Below(9))) : INT32_MAX)
    {
        if (s_left != INT32_MAX)
            sequence.Note("(programs have no memory after " + std::to_string(s_left) + ")");
    }
    ~FailingPrograms()
    {
        s_left = -1;
        gAllocRefuseProc = nullptr;
    }
    FailingPrograms(const FailingPrograms&) = delete;
    static bool HaveFailed() { return s_left < 0; }

private:
    static bool Refuses(size_t size)
    {
        // Threads count down together, and only one of them sees the 0.
        const bool refuses = IsInExec() && s_left >= 0 && s_left-- == 0;
        if (refuses && std::getenv("FQ_TELL"))
            TellWhere(size);
        return refuses;
    }
    // For addr2line. Also through program code: each frame has the place of the one before, and that has where it goes on.
    [[gnu::noinline]] static void TellWhere(size_t size)
    {
        std::fprintf(stderr, "  %u bytes refused at", unsigned(size));
        const char* frame = static_cast<const char*>(__builtin_frame_address(0));
        for (int32_t depth = 0; depth < 24 && frame; depth++) {
            const char* before;
            std::memcpy(&before, frame, sizeof before);
            if (before <= frame)
                break;
            void* place;
            std::memcpy(&place, before + sizeof before, sizeof place);
            std::fprintf(stderr, " %p", place);
            frame = before;
        }
        std::fputc('\n', stderr);
    }

    static inline std::atomic<int32_t> s_left = -1;
};
