// When the sessions of a program that has ended are closed; and calls into the libraries behind them.
#pragma once
#include "external/ExtCode.h"
#include "objects/RefObject.h"

enum SessionCleanup : int32_t {
    kNoCleanup = -1,
    kModeOfClass = 0,
    kCleanupWithUnit = 8,  // when the last top-level unit has ended that uses them. Other modes are those of the program's cleanup
};

void RegisterSessionCleanup(RefObject* object, int32_t mode);  // the caller holds the mutex

constexpr MgErr kLibraryFailedErr = 1138;  // it threw something

template <class Call> MgErr CallLibrary(Call call)
{
    const int32_t token = TlsSetRTEHandle();
    MgErr err = kLibraryFailedErr;
    try {
        err = call();
    } catch (...) {
    }
    TlsResetRTEHandle(token);
    return err;
}
