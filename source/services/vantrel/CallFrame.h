// Wraps each call that a program makes into the module: runs one call at a time, and turns exceptions into error codes.
#pragma once
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/VantrelLibrary.h"
#include <type_traits>

// Call only inside a catch handler. Errors of the engine and of the module keep their codes; any other exception is
// kVntFailedErr.
MgErr CodeOfVantrelException() noexcept;

// Runs the work and returns its result, or the code of the exception that it throws. The exception object is destroyed
// before this returns: its code may lie in the module, which must not be unloaded earlier.
template <class Work, class... Args> MgErr ResultOfVantrel(const Work& work, Args... args)
{
    try {
        if constexpr (std::is_void_v<decltype(work(args...))>)
            return work(args...), kNoErr;
        else
            return work(args...);
    } catch (...) {
        return CodeOfVantrelException();
    }
}

template <class Work> MgErr CallVantrel(const Work& work)
{
    const ThMutexHolder holder(gVntMutex);
    const MgErr err = ResultOfVantrel(work);
    const MgErr unloadErr = UnloadVantrelLibraryIfIdle();
    return err ? err : unloadErr;
}

// What happens to the file's buffer after a call. The buffer can record the call's result, so that an advanced file's
// close drops what failed.
enum class FileBuffer {
    kStays,
    kKeepsResult,  // records the result
    kEndsWriting,  // records the result; then the buffer is cleared
    kEndsReading,  // the same, but errors aren't recorded: a failed read doesn't harm what was written
};
void ResetVantrelFileBuffer(MgErr err, VntFile file);
// Clears what an earlier call left behind because its buffer could not be cleared. Throws what the module throws.
void ClearVantrelLeftovers(VntFile file);
void EndVantrelBuffer(FileBuffer end, MgErr err, VntFile file);

// Calls `useFile` with the module's number for the refnum's file.
template <class Work> MgErr CallVantrelFile(uint32_t refnum, FileBuffer end, const Work& useFile)  // useFile(VntFile)
{
    return CallVantrel([&]() -> MgErr {
        const int32_t file = VantrelRefnumToFileId(refnum);
        LoadVantrelLibrary();
        const MgErr leftoversErr = ResultOfVantrel(ClearVantrelLeftovers, file);
        const MgErr err = leftoversErr ? leftoversErr : ResultOfVantrel(useFile, file);
        EndVantrelBuffer(end, err, file);
        return err;
    });
}
