// Switches the web server on and off, each time on a thread of its own, and keeps its settings. Main thread.
#pragma once
#include "core/MgErr.h"

// From here on the applications' properties reach it. It starts when the settings say so.
[[nodiscard]] MgErr StartWebServer();
void StopWebServer();  // waits until it has stopped
