// Tag drivers: libraries that know the names for a class of I/O controls. A type that is defined by a library also names the driver for
// its tags.
#pragma once
#include "components/NameProvider.h"
#include <functional>

class OMRCPropsLibraryResolver;

// Loads the driver of the class on the first call. Returns false if the class has none, or if the driver refuses the class.
bool IsTagDriverTagClass(uint32_t appRef, OrNull<ConstPStr> tagClass);
// The two steps of IsTagDriverTagClass: the first loads the driver on the main thread, the second asks it on any thread.
bool HasTagDriver(ConstPStr tagClass);
bool AcceptsTagClass(uint32_t appRef, ConstPStr tagClass);
// Passes each call to the driver of its class; without a driver, the call has a neutral result.
NameProvider* GetTagDriverNameProvider();

// Returns -1 if the driver can't be loaded, -2 if it can't list names, and kMemErr if the class has no name or one that is too long.
// With `again`, a driver that couldn't be loaded before is tried once more.
[[nodiscard]] MgErr LoadTagDriver(ConstPStr tagClass, const OMRCPropsLibraryResolver& library, bool again);
void UnloadAllTagDrivers();  // call when no thread uses a driver

// A driver may wait for a device that never answers. So drivers are asked for clients on a thread of their own, one after the other.

// Runs `ask` on that thread, and then `afterwards` on the main loop. Throws std::bad_alloc, and then runs neither.
void AskTagDriversLater(std::function<void()> ask, std::function<void()> afterwards);
// Call when the engine ends, before the drivers are unloaded. Returns false if one still hasn't answered after a second.
[[nodiscard]] bool AwaitTagDrivers();
