// Lets the engine end although programs wait for devices that don't answer.
#pragma once
#include <cstdint>

// Call on the main thread while it waits for stopped programs to end. If the engine is to end and all
// programs still running have been inside device calls for `silentMs`, ends the process and doesn't return.
// Returns at once otherwise, and always if SetProcessEnd wasn't called.
void EndWithoutSilentDevices(uint32_t silentMs);
// Starts a task that names an outside library on the console if it keeps the main thread from its event loops. It also
// ends the process if, while the engine is to end, the main thread itself hangs in a device call or waits too long for
// a stopped program. Call on the main thread. The guard is needed for as long as instruments and data feeds are in
// use. Does nothing if SetProcessEnd wasn't called.
void BeginGuardOfMainThread(uint32_t patienceWithProgramsMs = 300'000);
void EndGuardOfMainThread();
void CloseDevicesElsewhere();  // closes devices that programs have left open, on another thread
