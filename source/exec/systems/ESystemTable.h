// What the files of the execution systems share. Others include ESystem.h.
#pragma once
#include "core/threads/ThMutex.h"
#include "exec/systems/ESystem.h"

struct ESystem {
    std::unique_ptr<PrEQ> system;  // null: a standard system without threads
    int32_t alias = 0;             // the system that serves it, itself perhaps
    int32_t nextFree = 0;          // of an extra system; 0: the last one
    bool isTaken = false;
};
extern ThMutex gExtraESystemRights;
// Written by the start-up thread before others look. The free extra systems change under gExtraESystemRights.
extern ESystem gESystems[kESystems];
extern Shared<int32_t> gESystemsEverUsed;  // extra systems are taken in their order: no thread ever had one behind these
constexpr int32_t PlaceOf(ESystemIndex index) { return index & 0xFFFF; }

extern bool gExecInitialized;
extern int32_t gNProcessors, gDefNParallelExecs, gNParallelExecs;
extern bool gFactDefaultsUsed;
constexpr int32_t kParallelToken = 139;  // of the parallel count; those of systems 1 to 25 follow
constexpr int32_t kBuiltInRule = -2;

// These two throw without memory.
PrEQ* NewESystem(ESystemIndex index, ThPriority level, int32_t threadCount);
void InitExtraESystems();
void UninitExtraESystems();

// The thread becomes that of the system's first context.
EContext* BindThreadToESystem(PrEQ* system, ThThread thread, bool ownsThread);
// Ends the system's threads, or lets them go when they aren't its own. Waits for them: hold no lock.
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
