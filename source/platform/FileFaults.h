// Lets tests make any file operation of the engine fail, or fill the disk: each step that reads or changes files
// asks here first (see tests/support/FailingFiles.h).
#pragma once
#include "platform/OrNull.h"
#include <cerrno>
#include <cstdint>

enum class FileStep { kOpen, kClose, kRead, kWrite, kSync, kCut, kStatus, kList, kMakeFolder, kMakeLink, kRemove, kRename, kRenameIfFree, kTimes };

// Returns 0, or the host's error with which the step fails. For reading and writing the function may lower *size;
// for other steps size is null.
using FileRefuseProc = int (*)(FileStep step, uint32_t* size);
inline constinit FileRefuseProc gFileRefuseProc = nullptr;

// False in tests, so that they don't wait for the disk.
inline constinit bool gFilesAreSynced = true;

// Returns true if the step must fail; errno then gives the reason.
inline bool IsFileStepRefused(FileStep step, OrNull<uint32_t*> sizeInOut = nullptr)
{
    const int error = gFileRefuseProc ? gFileRefuseProc(step, sizeInOut) : 0;
    if (error)
        errno = error;
    return error;
}

int32_t FailWith(int hostError);  // stores the target's number for the error, and returns -1
