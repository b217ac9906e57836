// An outside library whose thread uses the engine's memory and occurrences, whatever the engine is doing.
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include <cstdio>
#include <thread>

static void Work()
{
    UHandle kept = nullptr;
    for (uint32_t round = 0;; round++) {
        const uint32_t occurrence = MemIsInited() ? AllocOccur() : 0;
        if (!occurrence) {  // the engine isn't ready
            std::this_thread::yield();
            continue;
        }
        if (DSSetHandleSizeOrNewHandle(&kept, 1 + round % 1000) || DSDisposeHandle(DSNewHClr(round % 5000)))
            break;
        (void)Occur(occurrence);
        (void)DeallocOccur(occurrence);
        if (round == 100)
            std::puts("the library is busy");
    }
    std::puts("the library lacks memory");
}

[[gnu::constructor]] static void Start() { std::thread(Work).detach(); }
