// Memory for loaded code, and the processor's caches.
#pragma once
#include "platform/OrNull.h"
#include <cstddef>
#include <cstdint>

// Call after writing or patching code, so that the processor sees it. Writes back all data cache lines of the
// range, and invalidates its instruction cache lines.
void FlushCodeRange(const void* start, uint32_t size);

// Allocates writable and executable memory, filled with zeros and aligned to a cache line. Returns null if memory
// runs out. Any thread may call.
//
// The first 16 MB lie near the engine's code. Further memory may lie anywhere; branches from there reach only
// their own block and the first 32 MB of addresses, where most of the engine's routines are.
void* CodeMemoryNew(uint32_t size);
bool IsCodeMemory(const void* address);  // takes no locks, since crash reports use it
void CodeMemoryDispose(OrNull<void*> block);  // null is ignored
// Allocates memory that branches can reach from anywhere, for a little code. It is never freed. Returns null if
// none is left.
void* LowCodeMemoryNew(uint32_t size);

// True for the engine's own code, which always exists; false for loaded code, which may be unloaded.
bool IsOwnCode(const void* code);

// Makes memory writable that was loaded as read-only or executable. It remains readable and executable.
bool MakeWritable(void* start, uint32_t size);
