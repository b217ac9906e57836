// Memory for loaded code, and the processor's caches.
#pragma once
#include "platform/OrNull.h"
#include <cstddef>
#include <cstdint>

// Makes code that was just written or patched visible to the processor: writes every data cache line of
// the range back and invalidates its instruction cache line.
void FlushCodeRange(const void* start, uint32_t size);

// Writable and executable memory, cleared, on a cache line of its own. The first 16 MB lie near the engine's text. What is more may lie
// anywhere: branches from there reach what is in the first 32 MB of addresses, as most of the engine's routines are, and its own block.
// Null: there is no memory. Safe on any thread.
void* CodeMemoryNew(uint32_t size);
bool IsCodeMemory(const void* address);  // takes no locks, for the report of a crash
void CodeMemoryDispose(OrNull<void*> block);  // null is ignored
// For a little code that branches reach from anywhere. It stays. Null: there is no more.
void* LowCodeMemoryNew(uint32_t size);

// The program's own, which is there to the end. Else it was loaded, and may go.
bool IsOwnCode(const void* code);

// What was loaded to be read only, or run, can be written to as well from now on.
bool MakeWritable(void* start, uint32_t size);
