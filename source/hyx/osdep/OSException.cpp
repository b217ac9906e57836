/*
 * Translates the system's error numbers into the library's codes. PosixError reads the task's
 * current error when it is constructed, so it must be created before another call can change that
 * error.
 */
#include "hyx/osdep/OSException.h"
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/FileSystem.h"
#include "platform/Tasks.h"

namespace fq::hyx::osdep {

int32_t OSException::getErrorCode() const { return kFailureErr; }

PosixError::PosixError(OrNull<const char*> fileToKeep, int32_t line) : OSException(target::strerror(errnoGet()), errnoGet(), fileToKeep, line) {}

int32_t PosixError::getErrorCode() const
{
    constexpr int32_t kNoEntry = 2, kNoEntryOfFileCalls = 0x8002;
    switch (whatcode()) {
    case 0: return kNoErr;
    case kNoEntry:
    case kNoEntryOfFileCalls: return kNotFoundErr;
    default: return kFailureErr;
    }
}

}  // namespace fq::hyx::osdep
