// Starts and stops the web server, each time on a new thread, and stores its settings. Main thread.
#pragma once
#include "core/MgErr.h"

// Makes the web server available to the applications' properties, and starts it if the settings say
// so.
[[nodiscard]] MgErr StartWebServer();
void StopWebServer();  // waits until the server has stopped
