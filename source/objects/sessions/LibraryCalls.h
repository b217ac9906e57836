// Calls into the libraries behind refnum types. Nobody holds a lock meanwhile.
#pragma once
#include "external/ExtCode.h"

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
