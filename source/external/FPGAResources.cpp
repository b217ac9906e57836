/*
 * Forwards both calls to routines of an optional library. GetLibrary keeps the routines after the
 * first success and returns a copy, so they are called outside its lock and may run at the same
 * time on several threads.
 */
#include "external/FPGAResources.h"
#include "core/threads/Lock.h"
#include "external/ModuleEntries.h"

using ResourceFunction = int32_t (*)(char* name);
struct Library {
    ResourceFunction get = nullptr, release = nullptr;
};

// Looks for the library on each call, because it may be installed later.
static Library GetLibrary()
{
    static Lock<"FPGAResources"> lock;
    static Library library;
    const std::lock_guard hold(lock);
    // This pointer also marks that loading has succeeded.
    if (library.get)
        return library;
    ExtLib_t* file = nullptr;
    if (OpenModuleAnywhere("FqFpgaJq.dll", &file))
        return {};
    // After a failure the pointer is null again, so the next call starts over.
    if (LoadExternalFunc("FqFpgaJq_GetResourceIndex", &file, reinterpret_cast<void**>(&library.get)))
        UnloadExternalLib(file);
    else
        // the library may lack this function
        (void)LoadExternalFunc("FqFpgaJq_ReleaseResourceIndex", &file, reinterpret_cast<void**>(&library.release));
    return library;
}

int32_t GetResourceIndex(char* name)
{
    const Library library = GetLibrary();
    return library.get ? library.get(name) : -1;
}

int32_t ReleaseResourceIndex(char* name)
{
    const Library library = GetLibrary();
    if (!library.get)
        return -1;
    // The result is dropped: 0 tells that the library is there, not that the release worked.
    if (library.release)
        (void)library.release(name);
    return 0;
}
