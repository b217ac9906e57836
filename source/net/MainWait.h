// How the main loop waits: for what comes on its connections, and for who has work for it. If the socket monitor had to
// wake it for each message, answers would take three times as long.
#pragma once
#include <cstdint>

// Ends when something has come for a stream of the main loop, when NCWakeMain is called, or after the limit. hasWork is
// asked once everybody knows of the wait, so that no call gets lost in between; if it says yes, or with a limit of 0, this
// only looks. The main thread only.
void NCWaitForMain(int32_t timeoutMs, bool (*hasWork)());
// What has come in the last wait. Who doesn't serve it before he waits again, or leaves to the monitor, finds it among his occurrences.
void NCServeSeen();
bool NCHasSeen();
void NCPutOffSeen();
uint32_t NCMainTurn();  // another one each time that the main thread comes by; 0 while it waits here. Any thread
void NCWakeMain();  // any thread; while the main loop doesn't wait, it does nothing
// Before the main thread waits in another way: until the next NCWaitForMain the socket monitor looks after its streams.
void NCLeaveToMonitor();
