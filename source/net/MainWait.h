// How the main loop waits for data on its connections and for work from other threads. It waits for the sockets
// itself: if the socket monitor had to wake it for each message, answers would take three times as long.
#pragma once
#include <cstdint>

// Waits until data arrive on a stream of the main loop, NCWakeMain is called, or the limit is over. It calls hasWork
// once other threads can see that the main loop waits, so that no NCWakeMain gets lost. If hasWork returns true, or
// the limit is 0, it only checks the sockets. Main thread only.
void NCWaitForMain(int32_t timeoutMs, bool (*hasWork)());
// These deal with the data that the last wait has found: NCServeSeen handles them now, NCPutOffSeen leaves them to an occurrence of the
// main loop. The next wait and NCLeaveToMonitor begin with NCPutOffSeen.
void NCServeSeen();
bool NCHasSeen();
void NCPutOffSeen();
// Returns a number that changes with each turn of the main loop, or 0 while the main loop waits in NCWaitForMain. Any thread may call
// it.
uint32_t NCMainTurn();
void NCWakeMain();  // any thread; does nothing unless the main loop waits
// Call before the main thread waits in any other way: the socket monitor then watches its streams until the next
// NCWaitForMain.
void NCLeaveToMonitor();
