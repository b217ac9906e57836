// Calls into the libraries behind refnum types. Nobody holds a lock meanwhile.
#pragma once
#include "external/ModuleEntries.h"

template <class Call> MgErr CallLibrary(Call call)
{
    return CallModule(call, kLibraryFailedErr);
}
