// The engine's end, while programs wait for devices that don't answer.
#pragma once

// For the main thread, which waits for programs that were stopped. Nothing happens unless all that hold it up are inside of device calls, the
// engine is to end, and it is the program that can end without them: then this doesn't return.
void EndWithoutSilentDevices();
// As long as there are instruments and data feeds: the same when the main thread itself doesn't come back from a device, and can't look.
void BeginGuardOfMainThread();  // which calls this
void EndGuardOfMainThread();
void CloseDevicesElsewhere();  // those that programs have left open
