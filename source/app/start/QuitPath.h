// From a quit request to the end of the main loop. Others may ask for a say in it.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdint>

struct DSHeader;

void PostQuitMessage();
void QuitUserProc();  // quits, or posts itself again while a unit is in a nested call
void DoQuitExit();

// Occurrences that a quit request fires instead of quitting: who installs one decides what happens. *aborted,
// which may be null, gets the occurrence that fires when a quit is refused. kFailureErr: not installed.
OUTSIDE_API extern "C" MgErr InstallQuitNotification(uint32_t occurrence, bool install, OrNull<uint32_t*> aborted);

// Asked before the engine quits; an error refuses the quit. On the start-up thread, newest first.
using QuitCheck = MgErr (*)();
void RegisterQuitCheck(QuitCheck check);
void UnregisterQuitCheck(QuitCheck check);

// A program that asks for the end of the engine: that comes when the program is stopped. One that runs for a debugger
// elsewhere only stops.
extern "C" void JQShutDown(DSHeader* dataSpace);
void JQShutDownProc(DSHeader* dataSpace);  // quits without asking anybody at the target
extern int32_t gShutDownSilently;
