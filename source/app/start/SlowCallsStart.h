// Starts and stops the support for slow calls of outside code, which would otherwise block the main loop; see
// components/SlowCalls.h.
#pragma once

void StartSlowCalls();
void StopSlowCalls();
