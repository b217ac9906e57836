// Bytes of open files, at their places. The position that the host keeps for a file is of no use here.
#pragma once
#include <cstdint>

namespace target {

// How many bytes that were: fewer at the end of the file or of the disk. Below 0: none, after an error. A device or a pipe that
// knows no places takes and gives the next bytes, and may give fewer than it still has.
int32_t pread(int32_t descriptor, void* to, uint32_t size, int64_t offset);
int32_t pwrite(int32_t descriptor, const void* from, uint32_t size, int64_t offset);
int64_t sizeOf(int32_t descriptor);  // takes half the time of fstat

}  // namespace target
