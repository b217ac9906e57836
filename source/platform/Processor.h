// Memory for loaded code, and the processor's caches.
#pragma once
#include <cstddef>
#include <cstdint>

// Makes code that was just written or patched visible to the processor: writes every data cache line of
// the range back and invalidates its instruction cache line.
void FlushCodeRange(const void* start, uint32_t length);

// Writable and executable memory, cleared, on a cache line of its own. All of it lies in one arena, so that relative
// branches reach from any block to any other, and near the engine's text, so that most reach its routines, too.
// Null when the arena is full. Safe on any thread.
void* CodeMemoryNew(uint32_t size);
void CodeMemoryDispose(void* block);  // null is ignored

// The program's own, which is there to the end. Else it was loaded, and may go.
bool IsOwnCode(const void* code);

// What was loaded to be read only, or run, can be written to as well from now on.
bool MakeWritable(void* start, uint32_t length);
