// Reads and writes open files at given positions; the position that the host keeps for a file isn't used.
#pragma once
#include <cstdint>

namespace target {

// Return the number of bytes moved, which is smaller at the end of the file, or if the disk is full. A negative
// result means an error. Devices and pipes without positions use the next bytes, and may return fewer than they
// have.
int32_t pread(int32_t descriptor, void* to, uint32_t size, int64_t offset);
int32_t pwrite(int32_t descriptor, const void* from, uint32_t size, int64_t offset);
int64_t sizeOf(int32_t descriptor);  // takes half as long as fstat

}  // namespace target
