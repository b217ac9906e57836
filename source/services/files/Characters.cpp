/*
 * Reads or skips a run of characters, and shortens the text to what the file really held.
 */
#include "services/files/Characters.h"
#include "files/manager/FilePlaces.h"

MgErr ReadChars(File file, int32_t countOrAll, OrNull<LStrHandle*> text)
{
    constexpr int32_t kUncheckedLength = 0x100000;
    int64_t left = countOrAll;
    // Small counts are tried without asking how much is left. For larger ones this keeps memory
    // from being reserved for characters that don't exist.
    if (countOrAll < 0 || countOrAll > kUncheckedLength)
        if (const MgErr err = BytesLeft(file, &left))
            return err;
    const bool isShort = countOrAll < 0 || left < countOrAll;
    if (isShort && left > INT32_MAX - int32_t(kLStrHeader))
        return kMemErr;
    int32_t length = isShort ? int32_t(left) : countOrAll, read = 0;
    MgErr err = text ? SetLStrHandleSize(text, length) : FMSeek64(file, length, kFMFromCurrent);
    if (!err && text && length)
        err = FMRead(file, length, &read, (**text)->str);
    // Asked for 10 with 4 left, the text shrinks to 4.
    if (text && read < length && (!err || err == kEndOfFileErr)) {
        const MgErr shrinkErr = SetLStrHandleSize(text, read);
        err = shrinkErr ? shrinkErr : kEndOfFileErr;
    }
    return !err && isShort ? kEndOfFileErr : err;
}
