// Objects that outside libraries ask the engine for by a number, because they can't make them.
#pragma once
#include "core/IUnknown.h"

enum JQClassKind : int32_t {
    kAsyncSocketInstance = 1,
    kUserSessionsInstance = 2,  // there is one for all
    kWaveformInstance = 3,      // of doubles, as the next
    kWavesInstance = 4,
    kSocketThreadsInstance = 8,
};

extern "C" IUnknown* CreateJQClassInstance(JQClassKind kind);  // null: no such kind, or no memory
