// Lets the engine end although programs wait for devices that don't answer.
#pragma once

// Call on the main thread while it waits for stopped programs to end. If the engine is to end and all
// programs still running are inside device calls, ends the process and doesn't return. Returns at once
// otherwise, and always if SetProcessEnd wasn't called.
void EndWithoutSilentDevices();
// Starts a task that ends the process if the main thread itself hangs in a device call while the engine is to
// end. Call for as long as instruments and data feeds are in use.
void BeginGuardOfMainThread();  // call on the main thread
void EndGuardOfMainThread();
void CloseDevicesElsewhere();  // closes devices that programs have left open, on another thread
