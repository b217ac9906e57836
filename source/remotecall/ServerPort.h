// Another program may have the server's port: it is tried again until that is free, or the server is turned off.
#pragma once
#include <cstdint>

constexpr int32_t kServerListenTimer = 22;
void TSListenAgain();  // when the timer says so
