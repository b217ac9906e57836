// What stands around every call of a program: one at a time works with the module, and what that throws becomes the result.
#pragma once
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/VantrelLibrary.h"
#include <type_traits>

// Only inside a catch handler: the engine's own errors and the module's keep their codes, all else is kVntFailedErr.
MgErr CodeOfVantrelException() noexcept;

// What the work returns, or the code of what it throws. The exception has been let go then: it may lie in the module, which
// mustn't be unloaded before.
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

// What becomes of the file's buffer. It can keep the call's result: a close commits nothing behind an error.
enum class FileBuffer {
    kStays,
    kKeepsResult,
    kEndsWriting,  // is cleared, and keeps the result
    kEndsReading,  // the same, but for errors: what has been written is none the worse for them
};
void ResetVantrelFileBuffer(MgErr err, VntFile file);
void ClearVantrelLeftovers(VntFile file);  // of a call whose buffer could not be cleared. What the module throws
void EndVantrelBuffer(FileBuffer end, MgErr err, VntFile file);

// The work gets the number of the refnum's file.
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
