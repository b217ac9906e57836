// The engine's life: its services start, the application initialises, the main loop runs until it is told to
// quit, and everything stops in reverse. All of it happens on the task that called EmbeddedAppRun.
#pragma once
#include "app/start/StartSequence.h"

extern "C" {
int32_t EmbeddedAppRun(const char* appPath);  // 0: a clean run; 1: the start failed
int32_t WQuit();                              // from any task
}

// The three tables of the start, in their order. Tests replace their steps.
std::vector<StartStep> CoreSteps();     // memory, locks, paths and files, the event queue
std::vector<StartStep> SupportSteps();  // configuration, threads, timers, devices, windows
std::vector<StartStep> AppSteps();      // the components, once events can be handled

// What EmbeddedAppRun does, with these tables.
MgErr RunEngine(std::vector<StartStep> core, std::vector<StartStep> support, std::vector<StartStep> app);
// What made the last start fail; the step is null when nothing did.
struct StartFailure {
    const char* step = nullptr;
    MgErr err = kNoErr;
};
StartFailure GetStartFailure();

// -1 before and after a run and after a failed start, 0 while the application initialises, 1 once the start-up
// units are launched, 2 when all has started.
extern int32_t gJQReady;
extern int32_t gAppInitialized;
extern MgErr gAppInitializeErr;  // the first error of the application's initialisation

void AppInitialize();  // for the initialisation event
void AppUninitialize();
