// Work that components leave to the main loop, such as network protocols, the debugger and background
// execution. A component registers its work when it starts and unregisters it when it stops, both on the
// start-up thread.
#pragma once
#include "core/Types.h"
#include <cstdint>

// Functions that a component doesn't need remain null.
struct PendingWork {
    bool (*anyPending)() = nullptr;
    void (*doPending)() = nullptr;
    int32_t (*importance)() = nullptr;           // importance of its background work, a WakeMode
    void (*background)(int32_t flag) = nullptr;  // runs one slice of background work; flag is 1 if it is important
};
void RegisterPendingWork(const PendingWork* workToKeep);  // work is done in the order of registration
void UnregisterPendingWork(const PendingWork* work);

bool AnyWorkPending();
void DoPendingWork();
int32_t BackgroundWorkImportance();  // returns the highest importance of all components
void DoBackgroundWork(Bool32 important);
