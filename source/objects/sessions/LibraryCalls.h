// Calls a procedure of the library behind a refnum type. Call without holding a lock. call() must return a MgErr.
#pragma once
#include "external/ModuleEntries.h"

template <class Call> MgErr CallLibrary(Call call)
{
    return CallModule(call, kLibraryFailedErr);
}
