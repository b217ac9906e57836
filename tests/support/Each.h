// Where each of many small steps is tried: with the checks of --sanitize they take several times as long. The plain run leaves out none.
#pragma once
#include <cstdint>

#ifdef __SANITIZE_ADDRESS__
constexpr int32_t kEach = 5;
#else
constexpr int32_t kEach = 1;
#endif
