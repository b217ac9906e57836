// Bytes at a place in a file.
#pragma once
#include "files/manager/FileManager.h"

// A place that lies outside, or bytes that end too early, are kCorruptErr: a file that says such things is damaged.
inline MgErr SeekPlace(File file, int64_t place)
{
    const MgErr err = FMSeek64(file, place, kFMFromStart);
    return err == kEndOfFileErr ? MgErr(kCorruptErr) : err;
}
inline MgErr ReadPlace(File file, int64_t place, int32_t size, void* data)
{
    if (const MgErr err = SeekPlace(file, place))
        return err;
    const MgErr err = FMRead(file, size, nullptr, data);
    return err == kEndOfFileErr ? MgErr(kCorruptErr) : err;
}
inline MgErr WritePlace(File file, int64_t place, int32_t size, const void* data)
{
    const MgErr err = SeekPlace(file, place);
    return err ? err : FMWrite(file, size, nullptr, data);
}
