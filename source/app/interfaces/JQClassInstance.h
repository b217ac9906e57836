// Objects that outside libraries ask the engine for by a number, because they can't make them.
#pragma once
#include "text/IUnknown.h"

enum JQClassKind : int32_t { kWaveformInstance = 3, kWavesInstance = 4 };  // of doubles

extern "C" IUnknown* CreateJQClassInstance(int32_t kind);  // null: no such kind, or no memory
