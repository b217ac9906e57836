#include "platform/FileBytes.h"
#include <unistd.h>

int32_t target::pread(int32_t descriptor, void* to, uint32_t size, int64_t place) { return int32_t(::pread(descriptor, to, size, place)); }
int32_t target::pwrite(int32_t descriptor, const void* from, uint32_t size, int64_t place) { return int32_t(::pwrite(descriptor, from, size, place)); }
