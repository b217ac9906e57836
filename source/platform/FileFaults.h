// Each step by which the engine reads or changes files asks here first, so that a test can make any of them fail, and fill the
// disk (tests/support/FailingFiles.h).
#pragma once
#include "platform/OrNull.h"
#include <cerrno>
#include <cstdint>

enum class FileStep { kOpen, kClose, kRead, kWrite, kSync, kCut, kStatus, kList, kMakeFolder, kRemove, kRename, kTimes };

// 0 or the host's error by which the step fails. *size, null but for reading and writing, may be lowered.
using FileRefuseProc = int (*)(FileStep step, uint32_t* size);
inline constinit FileRefuseProc gFileRefuseProc = nullptr;

// Tests don't wait for the disk.
inline constinit bool gFilesAreSynced = true;

// If so, errno says why.
inline bool IsFileStepRefused(FileStep step, OrNull<uint32_t*> sizeInOut = nullptr)
{
    const int error = gFileRefuseProc ? gFileRefuseProc(step, sizeInOut) : 0;
    if (error)
        errno = error;
    return error;
}

int32_t FailWith(int hostError);  // -1; the target's number for it is the last error of the task
