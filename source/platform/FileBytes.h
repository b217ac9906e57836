// Bytes at a place in an open file, past the stream that it may have: the position stays.
#pragma once
#include <cstdint>

namespace target {

// How many bytes that were: fewer at the end of the file or of the disk. Below 0: none, after an error.
int32_t pread(int32_t descriptor, void* to, uint32_t size, int64_t place);
int32_t pwrite(int32_t descriptor, const void* from, uint32_t size, int64_t place);

}  // namespace target
