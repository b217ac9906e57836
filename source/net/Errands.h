// What waits for others, such as a name server: threads of their own do it, and the main loop hears the end. Several, so that one who is
// silent doesn't hold up the rest. Programs may ask for any number of names that nobody answers: who has to be let in doesn't wait for them,
// nor do devices that have to be closed, or data feeds.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <functional>

enum class ErrandFor { kPrograms, kNewcomers, kDevices, kFeeds };

// The second, which may be null, is called on the main loop, whatever becomes of the first. std::bad_alloc: neither is.
void SendOnErrand(std::function<void()> work, OrNull<std::function<void()>> afterwards, ErrandFor whom = ErrandFor::kPrograms);
// No thread is free for what was given last.
bool DoErrandsWait(ErrandFor whom);
// Until all are done. False: some are still under way after that time.
TEST_API bool AwaitErrands(ErrandFor whom, int32_t limitMs);
// The same, and until their threads have ended. Call before a library is unloaded that errands have called: it may do something at the end
// of each thread. Main thread
bool AwaitErrandThreads(ErrandFor whom, int32_t limitMs);
// Whether threads without an errand wait for the next one: while the engine runs. Main thread
void LetErrandThreadsStay(bool stay);

// The address of a machine, by its name. kInProgressErr: the answer comes later, and after that time it is kNetTimeoutErr (below 0: whenever
// the name server gives up); else it isn't called. Main loop; std::bad_alloc
using AddressAnswer = std::function<void(MgErr err, uint32_t ip)>;
[[nodiscard]] MgErr AskForAddress(OrNull<ConstPStr> machineOrOwn, uint32_t* ip, int32_t timeoutMs, AddressAnswer answer);
