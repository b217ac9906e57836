// Lets memory run short for programs: on the threads of the execution systems, and on the main thread while it runs a program. All other
// code, including the test, has enough.
//     const FailingPrograms noMemory(5);  // of the programs' next allocations, the sixth fails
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
    // Lets an allocation fail in one of three cases, mostly an early one.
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
        // All threads count down together, so only one of them reaches 0.
        const bool refuses = IsInExec() && s_left >= 0 && s_left-- == 0;
        if (refuses && std::getenv("FQ_TELL"))
            TellWhere(size);
        return refuses;
    }
    // Prints the callers' addresses for addr2line. Walks through the stack frames, which also works in program code.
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
