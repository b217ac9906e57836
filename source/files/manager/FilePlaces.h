// Read and write at a position that is known to lie inside the file or at its end. The position isn't checked:
// datalogs use many positions for each record, and code that returns to an earlier position must not fail.
#pragma once
#include "files/manager/FileManager.h"
#include "files/manager/FileStream.h"
#include <algorithm>

inline MgErr SeekPlace(File file, int64_t place)
{
    const FileHolder holder(file->Lock());
    return file->GoTo(place);
}

// Moves the position back over bytes that were just read.
inline MgErr StepBack(File file, uint32_t count)
{
    const FileHolder holder(file->Lock());
    const int64_t place = file->Position() - count;
    return file->StepTo(place) ? kNoErr : file->GoTo(place);
}

// Read or write without moving the file's position. ReadPlace returns kCorruptErr if the file ends too early: the
// file is then damaged.
inline MgErr ReadPlace(File file, int64_t place, int32_t size, void* data)
{
    const FileHolder holder(file->Lock());
    return file->ReadAt(place, data, uint32_t(size));
}
inline MgErr WritePlace(File file, int64_t place, int32_t size, const void* data)
{
    const FileHolder holder(file->Lock());
    return file->WriteAt(place, data, uint32_t(size));
}

// Gives the number of bytes from the file's position to its end.
inline MgErr BytesLeft(File file, int64_t* left)
{
    int64_t position, size;
    MgErr err = FMTell64(file, &position);
    if (!err)
        err = FGetEOF64(file, &size);
    *left = err ? 0 : std::max<int64_t>(size - position, 0);
    return err;
}

inline MgErr CheckPlace(File file, int64_t place)
{
    int64_t end;
    const MgErr err = FGetEOF64(file, &end);
    return err ? err : place <= end ? kNoErr : kCorruptErr;
}

// Gives the results of FGetModDate from a status that has been read already.
void GetModDateOf(const target::FileStatus& status, uint32_t* date, OrNull<Bool32*> locked);
