#include "external/FPGAResources.h"
#include "core/threads/Lock.h"
#include "external/ExtCode.h"

using ResourceFunction = int32_t (*)(char* name);
struct Library {
    ResourceFunction get = nullptr, release = nullptr;
};

// A library that isn't there may come later, so every call looks for it again.
static Library GetLibrary()
{
    static Lock<"FPGAResources"> lock;
    static Library library;
    const std::lock_guard hold(lock);
    if (library.get)
        return library;
    ExtLib_t* file = nullptr;
    if (LoadExternalLib("FqFpgaJq.dll", &file))
        return {};
    if (LoadExternalFunc("FqFpgaJq_GetResourceIndex", &file, reinterpret_cast<void**>(&library.get)))
        UnloadExternalLib(file);
    else
        (void)LoadExternalFunc("FqFpgaJq_ReleaseResourceIndex", &file, reinterpret_cast<void**>(&library.release));  // it may lack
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
    if (library.release)
        (void)library.release(name);
    return 0;
}
