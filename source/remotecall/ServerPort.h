// If another program uses the server's port, the server tries again until the port is free or the server is switched off.
#pragma once
#include <cstdint>

constexpr int32_t kServerListenTimer = 22;
void TSListenAgain();  // called by the timer
