#include "services/files/Characters.h"
#include "files/manager/FilePlaces.h"

MgErr ReadChars(OrNull<File> file, int32_t count, OrNull<LStrHandle*> text)
{
    constexpr int32_t kUncheckedLength = 0x100000;
    int64_t left = count;
    if (count < 0 || count > kUncheckedLength)
        if (const MgErr err = BytesLeft(file, &left))
            return err;
    const bool isShort = count < 0 || left < count;
    if (isShort && left > INT32_MAX - int32_t(kLStrHeader))
        return kMemErr;
    int32_t length = isShort ? int32_t(left) : count, read = 0;
    MgErr err = text ? SetLStrHandleSize(text, length) : FMSeek64(file, length, kFMFromCurrent);
    if (!err && text && length)
        err = FMRead(file, length, &read, (**text)->str);
    if (text && read < length && (!err || err == kEndOfFileErr)) {
        const MgErr shrinkErr = SetLStrHandleSize(text, read);
        err = shrinkErr ? shrinkErr : kEndOfFileErr;
    }
    return !err && isShort ? kEndOfFileErr : err;
}
