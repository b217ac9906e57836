// Bytes at a place in a file that is known to lie inside it, or at its end: nobody looks again, since datalogs go to many
// places for each record, and whoever goes back to where the file stood must not fail at that.
#pragma once
#include "files/manager/FileManager.h"
#include "files/manager/FileStream.h"
#include <algorithm>

inline MgErr SeekPlace(File file, int64_t place)
{
    const FileHolder holder(file->Lock());
    return file->GoTo(place);
}

// Over bytes that were just read.
inline MgErr StepBack(File file, uint32_t count)
{
    const FileHolder holder(file->Lock());
    const int64_t place = file->Position() - count;
    return file->StepTo(place) ? kNoErr : file->GoTo(place);
}

// The file's position stays. Bytes that end too early are kCorruptErr: a file that promises more is damaged.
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

// From the file's position to its end.
inline MgErr BytesLeft(OrNull<File> file, int64_t* left)
{
    int64_t position, size;
    MgErr err = FMTell64(file, &position);
    if (!err)
        err = FGetEOF64(file, &size);
    *left = err ? 0 : std::max<int64_t>(size - position, 0);
    return err;
}

inline MgErr CheckPlace(OrNull<File> file, int64_t place)
{
    int64_t end;
    const MgErr err = FGetEOF64(file, &end);
    return err ? err : place <= end ? kNoErr : kCorruptErr;
}

// What FGetModDate tells, for whoever has looked at the file already.
void GetModDateOf(const target::FileStatus& status, uint32_t* date, OrNull<Bool32*> locked);
