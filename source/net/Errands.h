// Work that waits for other machines, such as a name server. Threads of their own do it, and the main loop is
// notified of the end. There are several threads, so that one silent server doesn't hold up the rest. Programs may
// ask for any number of names that no server answers. So newly connected clients, devices that have to be closed, and
// data feeds each have their own threads. Searches for instruments have one, as they can only be made one by one; so have questions to tag drivers.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <functional>

enum class ErrandFor { kPrograms, kNewcomers, kDevices, kFeeds, kSearches, kTagDrivers };

// Runs `work` on such a thread, and then `afterwards`, which may be null, on the main loop, even if `work` fails.
// Throws std::bad_alloc, and then runs neither.
void SendOnErrand(std::function<void()> work, OrNull<std::function<void()>> afterwards, ErrandFor whom = ErrandFor::kPrograms);
// Waits until all errands are done. Returns false if some are still under way after the limit.
TEST_API bool AwaitErrands(ErrandFor whom, int32_t limitMs);
// Waits until all errands are done and their threads have ended; returns false if the limit is over before. Call before unloading a library
// that errands have called: it may have code that runs at the end of each thread. Main thread only.
bool AwaitErrandThreads(ErrandFor whom, int32_t limitMs);
// Sets whether idle threads wait for the next errand, as they do while the engine runs, or end. Main thread only.
void LetErrandThreadsStay(bool stay);

using AddressAnswer = std::function<void(MgErr err, uint32_t ip)>;
// Looks up the address of a machine by its name. If it returns kInProgressErr, `answer` is called later, with
// kNetTimeoutErr if the limit is over; below 0 the name server's own limit holds. After any other result it isn't
// called. Main loop only. Throws std::bad_alloc.
[[nodiscard]] MgErr AskForAddress(OrNull<ConstPStr> machineOrOwn, uint32_t* ip, int32_t timeoutMs, AddressAnswer answer);
