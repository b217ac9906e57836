/*
 * Moves bytes at given offsets through the host's calls, each time asking IsFileStepRefused first,
 * and reports failures through FailWith.
 */
#include "platform/FileBytes.h"
#include "platform/FileFaults.h"
#include <cerrno>
#include <unistd.h>

static int32_t Checked(ssize_t result) { return result < 0 ? FailWith(errno) : int32_t(result); }

int32_t target::pread(int32_t descriptor, void* to, uint32_t size, int64_t offset)
{
    if (IsFileStepRefused(FileStep::kRead, &size))
        return Checked(-1);
    ssize_t count;
    do
        count = ::pread(descriptor, to, size, offset);
    while (count < 0 && errno == EINTR);
    // Reached with ESPIPE if the descriptor has no positions. EINTR can only come from the read
    // below, which is then repeated.
    while (count < 0 && (errno == ESPIPE || errno == EINTR))
        count = ::read(descriptor, to, size);
    return Checked(count);
}

int32_t target::pwrite(int32_t descriptor, const void* from, uint32_t size, int64_t offset)
{
    if (IsFileStepRefused(FileStep::kWrite, &size))
        return Checked(-1);
    ssize_t count;
    do
        count = ::pwrite(descriptor, from, size, offset);
    while (count < 0 && errno == EINTR);
    while (count < 0 && (errno == ESPIPE || errno == EINTR))
        count = ::write(descriptor, from, size);
    return Checked(count);
}

int64_t target::sizeOf(int32_t descriptor)
{
    // Moves the host's position to the end, which doesn't affect pread and pwrite at given
    // offsets.
    const off_t size = IsFileStepRefused(FileStep::kStatus) ? -1 : ::lseek(descriptor, 0, SEEK_END);
    return size < 0 ? FailWith(errno) : size;
}
