// Packs numbers into the pointer arguments of procedures that are called later.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

inline void* AsArgument(uint32_t word) { return reinterpret_cast<void*>(uintptr_t(word)); }
inline uint32_t AsNumber(OrNull<const void*> argument) { return uint32_t(uintptr_t(argument)); }
