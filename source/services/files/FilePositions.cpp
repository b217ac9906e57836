/*
 * Moves within files and measures or resizes them. FPSeek and FPEOF hold the file through a
 * UsedFile while they run, and the refnum's type decides between a byte stream and a datalog. For
 * a byte stream the mode becomes a base offset, to which the distance is added; datalogs go
 * through SeekDatalogRecord and ReadDatalogHeader instead. FPGetOrSetFileSize takes a path or a
 * refnum and leaves the work to FPEOF. Moves and size changes hold the stream's lock, because they
 * read an offset and then act on it.
 */
#include "services/files/FilePositions.h"
#include "files/manager/FilePlaces.h"
#include "services/files/Datalogs.h"
#include "services/files/FileArgument.h"
#include <algorithm>

static FileSeekMode SeekModeOf(int32_t mode) { return FileSeekMode(mode + 1); }  // ORDER FileSeekMode
static_assert(kPositionFromCurrent + 1 == int32_t(kFMFromCurrent) && kPositionFromEnd + 1 == int32_t(kFMFromEnd));
static bool IsMode(FilePositionMode mode) { return mode >= kPositionFromStart && mode <= kPositionFromCurrent; }

// Any mode other than start and end counts as the current position here, so callers must have
// checked it with IsMode.
static MgErr BaseOf(File file, FilePositionMode mode, int64_t* base)
{
    *base = 0;
    return mode == kPositionFromStart ? kNoErr : mode == kPositionFromEnd ? FGetEOF64(file, base) : FMTell64(file, base);
}

// A position behind the end of the file is an error, and the position doesn't change.
static MgErr MoveTo(File file, FilePositionMode mode, int64_t distance)
{
    int64_t former, base, target;
    MgErr err = FMTell64(file, &former);
    if (!err)
        err = BaseOf(file, mode, &base);
    if (err)
        return err;
    // A sum too large for 64 bits becomes a target that surely lies outside the file: base 10 plus
    // INT64_MAX gives INT64_MAX rather than a wrapped negative number.
    if (__builtin_add_overflow(base, distance, &target))
        target = distance > 0 ? INT64_MAX : -1;
    err = FMSeek64(file, target, kFMFromStart);
    // Only a target behind the end is undone by going back to the former position. After a
    // negative target the position stays where the seek left it.
    if (err == kEndOfFileErr && target > 0)
        if (const MgErr backErr = SeekPlace(file, former))
            return backErr;
    return err;
}

static MgErr Seek(const UsedFile& file, bool isDatalog, FilePositionMode mode, int64_t distance, OrNull<int64_t*> position, bool report)
{
    if (report) {
        *position = isDatalog ? file->currentRecord : 0;
        return isDatalog ? kNoErr : FMTell64(file->file, position);
    }
    if (!isDatalog)
        return !distance && mode == kPositionFromCurrent ? kNoErr : MoveTo(file->file, mode, distance);
    const MgErr err = SeekDatalogRecord(file, distance, SeekModeOf(mode));
    // Set after an error, too, so the caller learns which record is current after a failed move.
    if (position)
        *position = file->currentRecord;
    return err;
}

MgErr FPSeek(uint32_t refnum, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, OrNull<const int64_t*> delta,
             OrNull<int64_t*> positionInOut, Bool32 report)
{
    // Only the low 16 bits of the mode count: 0x10002 is taken as 2.
    mode = FilePositionMode(int16_t(mode));
    const UsedFile file(refnum);
    if (!file || !IsMode(mode) || (!positionInOut && !delta))
        return kArgErr;
    const bool isDatalog = TypeAt(map, refnumTypeIndex).IsDataLogFileRefType();
    // If both are given, `positionInOut` wins and `delta` is ignored.
    const int64_t distance = positionInOut ? *positionInOut : *delta;
    // Held from reading the base to the final seek, so that another user of this lock can't move
    // the position in between.
    const FileHolder turn(file->file->Lock());
    return CheckUnbufferedIOSize(Seek(file, isDatalog, mode, distance, positionInOut, positionInOut && report > 0), refnum, uint32_t(distance), false);
}

// -- Sizes

static MgErr SetSize(File file, FilePositionMode mode, int64_t distance)
{
    const FileHolder turn(file->Lock());
    int64_t size;
    if (const MgErr err = BaseOf(file, mode, &size))
        return err;
    // With a size of 100 and a mode that counts from the end, -30 gives 70, while -101 gives -1
    // and thus kArgErr. The sum is stored before its sign is tested.
    return __builtin_add_overflow(size, distance, &size) || size < 0 ? kArgErr : FSetEOF64(file, size);
}

static MgErr GetSize(const UsedFile& file, bool isDatalog, int64_t* size)
{
    if (!isDatalog)
        return FGetEOF64(file->file, size);
    DatalogHeader header;
    const MgErr err = ReadDatalogHeader(file->file, &header);
    *size = header.count;
    return err;
}

MgErr FPEOF(uint32_t refnum, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, Bool32 set, OrNull<int32_t*> size32InOut,
            OrNull<int64_t*> size64InOut)
{
    mode = FilePositionMode(int16_t(mode));
    const UsedFile file(refnum);
    const bool isDatalog = TypeAt(map, refnumTypeIndex).IsDataLogFileRefType();
    MgErr err = file && IsMode(mode) ? kNoErr : kArgErr;
    // For a datalog `set` has no effect: the call goes on and returns the number of records.
    if (!err && set && !isDatalog)
        return SetSize(file->file, mode, size32InOut ? *size32InOut : size64InOut ? *size64InOut : 0);
    int64_t size = 0;
    if (!err)
        err = GetSize(file, isDatalog, &size);
    if (err)
        size = 0;
    if (size32InOut)
        *size32InOut = int32_t(std::min<int64_t>(size, INT32_MAX));
    if (size64InOut)
        *size64InOut = size;
    return err;
}

// Without the right to write a file, programs can still ask for its size.
static FileOpenMode AccessTo(uintptr_t file, bool isPath)
{
    // Opening the file for writing is the test. A refnum isn't probed, as its file is open
    // already.
    File probe = nullptr;
    if (!isPath || FMOpen(&probe, reinterpret_cast<ConstPath>(file), kFMReadWrite, kFMDenyNone))
        return kFMReadOnly;
    FMClose(probe);
    return kFMReadWrite;
}

MgErr FPGetOrSetFileSize(uintptr_t file, Bool32 isPath, OrNull<const DSTM*> map, int32_t refnumTypeIndex, FilePositionMode mode, Bool32 set,
                         OrNull<int64_t*> size64InOut, OrNull<uint32_t*> refnumOut)
{
    FileArgument to(file, isPath, kOpenFile, AccessTo(file, isPath), refnumOut);
    if (to.Error()) {
        // A failed query reports 0. When setting, the variable holds the caller's requested size
        // and is left alone.
        if (!set && size64InOut)
            *size64InOut = 0;
        return to.Error();
    }
    const MgErr err = FPEOF(to.Refnum(), map, refnumTypeIndex, mode, set, nullptr, size64InOut);
    return to.Close(CheckUnbufferedIOSize(err, to.Refnum(), size64InOut ? uint32_t(*size64InOut) : 0, false));
}
