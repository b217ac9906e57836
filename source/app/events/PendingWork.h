// Work that components leave to the main loop: network protocols, the debugger, background execution. A
// component registers while it starts and unregisters while it stops, on the start-up thread.
#pragma once
#include "core/Types.h"
#include <cstdint>

// What a component doesn't need stays null.
struct PendingWork {
    bool (*anyPending)() = nullptr;
    void (*doPending)() = nullptr;
    int32_t (*importance)() = nullptr;           // of its background work, a WakeMode
    void (*background)(int32_t flag) = nullptr;  // one slice of it; 1: that is important
};
void RegisterPendingWork(const PendingWork* workToKeep);  // done in the order of registration
void UnregisterPendingWork(const PendingWork* work);

bool AnyWorkPending();
void DoPendingWork();
int32_t BackgroundWorkImportance();  // the most urgent component's
void DoBackgroundWork(Bool32 important);
