// The one pair of functions behind the global operators new and delete. It works before any service
// has started and after all have stopped.
#pragma once
#include "core/ServiceRegistry.h"
#include <cstdlib>

// Asked before every allocation of the engine, handles included; true refuses it. Tests make
// the n-th allocation fail with it (tests/support/FailingMemory.h); null otherwise.
using AllocRefuseProc = bool (*)(size_t size);
extern AllocRefuseProc gAllocRefuseProc;
inline bool AllocIsRefused(size_t size) { return gAllocRefuseProc && gAllocRefuseProc(size); }

inline void* TrackedMalloc(size_t size) { return AllocIsRefused(size) ? nullptr : malloc(size); }
inline void TrackedFree(void* block) { free(block); }  // null is fine

MgErr TrackedMallocStartup();   // kNotSupportedErr: nothing is tracked here
MgErr TrackedMallocShutdown();

IServiceObject* TrackedMallocFreeService();
