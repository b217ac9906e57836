// Handles quit requests up to the end of the main loop. Other components may refuse a request.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdint>

struct DSHeader;

void PostQuitMessage();
void QuitUserProc();  // quits; while a unit is in a nested call, posts itself again instead
void DoQuitExit();

// Installs or removes an occurrence. While any is installed, a quit request only sets these occurrences, and
// the code that waits for them decides whether the engine quits. `aborted` may be null; it receives the
// occurrence that is set when a quit is refused. Returns kFailureErr if the occurrence to remove isn't
// installed.
OUTSIDE_API extern "C" MgErr InstallQuitNotification(uint32_t occurrence, bool install, OrNull<uint32_t*> aborted);

// Called on the start-up thread before the engine quits. An error refuses the quit. The check registered last
// is called first.
using QuitCheck = MgErr (*)();
void RegisterQuitCheck(QuitCheck check);
void UnregisterQuitCheck(QuitCheck check);

// Called by a program to end the engine. The engine ends when the program has stopped. If the program runs
// for a remote debugger, only the program stops.
extern "C" void JQShutDown(DSHeader* dataSpace);
void JQShutDownProc(DSHeader* dataSpace);  // quits without any dialog on the target
extern int32_t gShutDownSilently;
