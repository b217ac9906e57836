// Internal data that the files of the execution systems share. Other code should include ESystem.h.
#pragma once
#include "core/threads/ThMutex.h"
#include "exec/systems/ESystem.h"

struct ESystem {
    std::unique_ptr<PrEQ> system;  // null: a standard system without threads
    int32_t alias = 0;             // index of the system that serves this one; may be its own index
    int32_t nextFree = 0;          // for an extra system: the next free one; 0 at the end of the list
    bool isTaken = false;
};
extern ThMutex gExtraESystemRights;
// The start-up thread fills this table before other threads read it. The list of free extra systems
// changes under gExtraESystemRights.
extern ESystem gESystems[kESystems];
// Extra systems are taken in ascending order, so the systems from this index on have never had a
// thread.
extern Shared<int32_t> gESystemsEverUsed;
constexpr int32_t PlaceOf(ESystemIndex index) { return index & 0xFFFF; }

extern bool gExecInitialized;
extern int32_t gNProcessors, gDefNParallelExecs, gNParallelExecs;
extern bool gFactDefaultsUsed;
constexpr int32_t kParallelToken = 139;  // settings token of the parallel count; those of systems 1 to 25 follow
constexpr int32_t kBuiltInRule = -2;

// NewESystem and InitExtraESystems throw std::bad_alloc when memory is exhausted.
PrEQ* NewESystem(ESystemIndex index, ThPriority level, int32_t threadCount);
void InitExtraESystems();
void UninitExtraESystems();

// Makes the thread that of the system's first context.
EContext* BindThreadToESystem(PrEQ* system, ThThread thread, bool ownsThread);
// Ends the system's threads, or releases them if the system doesn't own them. Waits for the
// threads, so the caller must not hold a lock.
void EndESystemThreads(PrEQ* system, const char* report);

template <class Visit> void ForEachESystem(Visit visitSystem, size_t count = kESystems)  // visitSystem(PrEQ*)
{
    for (ESystem& entry : std::span(gESystems).first(count))
        if (entry.system)
            visitSystem(entry.system.get());
}
template <class Visit> void ForEachEContext(Visit visitRunner)  // visitRunner(EContext*)
{
    ForEachESystem([&](PrEQ* system) {
        for (EContext* runner : system->Contexts())
            visitRunner(runner);
    });
}
