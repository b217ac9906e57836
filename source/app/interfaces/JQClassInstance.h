// Objects that outside libraries can't create themselves and request from the engine by a number.
#pragma once
#include "core/IUnknown.h"

enum JQClassKind : int32_t {
    kAsyncSocketInstance = 1,
    kUserSessionsInstance = 2,  // the same object for all callers
    kWaveformInstance = 3,      // holds doubles, as kWavesInstance does
    kWavesInstance = 4,
    kSocketThreadsInstance = 8,
};

extern "C" IUnknown* CreateJQClassInstance(JQClassKind kind);  // returns null for an unknown kind or when memory is exhausted
