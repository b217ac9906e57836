// The distance between the steps that a test tries. It is larger with the checks of --sanitize, which are slow. Plain runs try each step.
#pragma once
#include <cstdint>

#ifdef __SANITIZE_ADDRESS__
constexpr int32_t kEach = 5;
#else
constexpr int32_t kEach = 1;
#endif
