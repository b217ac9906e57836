// Runs the engine from start to end. The services start, the application initialises, the main loop runs
// until a quit request, and everything stops in reverse order. All of this happens on the task that called
// EmbeddedAppRun.
#pragma once
#include "app/start/StartSequence.h"

extern "C" {
int32_t EmbeddedAppRun(const char* appPath);  // returns 0 after a clean run, and 1 if the start failed
int32_t WQuit();                              // any task may call
}

// As WQuit. The log and the console then say why the engine ends. Signal handlers may call; `why` must be a literal.
void QuitBecause(const char* why);

// The tables of start-up steps. Core steps run first, then support steps, then application steps. Tests
// replace their steps.
std::vector<StartStep> CoreSteps();     // memory, locks, paths and files, the event queue
std::vector<StartStep> SupportSteps();  // configuration, threads, timers, devices, windows
std::vector<StartStep> AppSteps();      // the components; they start once events can be handled

// Runs the engine with these tables. EmbeddedAppRun calls it with the three standard ones.
MgErr RunEngine(std::vector<StartStep> core, std::vector<StartStep> support, std::vector<StartStep> app);
// Why the last start failed. step is null if it didn't fail.
struct StartFailure {
    const char* step = nullptr;
    MgErr err = kNoErr;
};
StartFailure GetStartFailure();

// State of the start: -1 before and after a run and after a failed start, 0 while the application
// initialises, 1 once the start-up units are launched, 2 when everything has started.
extern int32_t gJQReady;
extern int32_t gAppInitialized;
extern MgErr gAppInitializeErr;  // the first error of the application's initialisation

void AppInitialize();  // handles the initialisation event
void AppUninitialize();
