// Calls of outside code that may keep the main loop: see components/SlowCalls.h.
#pragma once

void StartSlowCalls();
void StopSlowCalls();
