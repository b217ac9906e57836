// Calls into the libraries behind refnum types. Nobody holds a lock meanwhile.
#pragma once
#include "external/ModuleEntries.h"

template <class Call> MgErr CallLibrary(Call call)  // call() gives a MgErr
{
    return CallModule(call, kLibraryFailedErr);
}
