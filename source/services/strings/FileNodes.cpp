#include "services/strings/FileNodes.h"
#include "core/JQExcept.h"
#include "files/manager/FilePlaces.h"
#include "services/files/FileArgument.h"
#include "services/strings/FormatNodes.h"
#include <algorithm>
#include <span>
#include <string>
#include <string_view>

static MgErr Negative(MgErr err) { return err == kMemErr || err < 0 ? err : MgErr(-err); }

MgErr DoFilPrintfNode(OrNull<LStrHandle> format, uintptr_t file, Bool32 isPath, OrNull<uint32_t*> refnumOut, int32_t count,
                      OrNull<int32_t*> failIndex, OrNull<const ArgumentRecord*> arguments, OrNull<const DSTM*> typeMap)
{
    std::string text;
    if (const MgErr err = PrintValues(format, count, failIndex, arguments, typeMap, true, &text))
        return Negative(err);
    FileArgument to(file, isPath, kReplaceOrCreateFile, kFMReadWrite, refnumOut);
    return Negative(to.Error() ? to.Error() : to.Close(to.Write(text.data(), int32_t(text.size()))));
}

// Reads `size` bytes from `start` on, or fewer at the end of the file.
static MgErr ReadWindow(File file, int64_t start, int32_t size, std::string* text)
{
    int32_t actual = 0;
    text->resize(size_t(size));
    MgErr err = SeekPlace(file, start);
    if (!err)
        err = FMRead(file, size, &actual, text->data());
    text->resize(size_t(actual));
    return err == kEndOfFileErr ? kNoErr : err;
}

// Returns true if the text is long enough to show whether another value follows. White space may stand in front of it.
static bool HasNextValue(std::string_view text, int32_t used)
{
    constexpr size_t kLongestNumber = 2048;
    const size_t next = text.find_first_not_of(" \t\f\r\n", size_t(used));
    return next != text.npos && text.size() - next >= kLongestNumber;
}

// Fast path for reading a line at a time: scans what the stream has already read. Returns false if the values may continue behind that.
template <class Scan> static bool ScanAhead(File file, Scan scan, MgErr* err)
{
    std::span<const uint8_t> ahead;
    if (file->Peek(&ahead))
        return false;
    const std::string_view text(reinterpret_cast<const char*>(ahead.data()), ahead.size());
    int32_t used = 0;
    *err = scan(text, &used);
    if (!HasNextValue(text, used) && !file->EndsAt(file->Position() + int64_t(text.size())))
        return false;
    file->Skip(size_t(used));
    return true;
}

// Scans a part of the file first, and a larger part if the values may continue behind it.
template <class Scan> static MgErr ScanWindows(File file, Scan scan)
{
    constexpr int32_t kFirstWindow = 0x2000;
    int64_t start = 0;
    if (const MgErr err = FMTell64(file, &start))
        return err;
    for (int32_t size = kFirstWindow;; size = size > INT32_MAX / 8 ? INT32_MAX : size * 8) {
        std::string text;
        if (const MgErr err = ReadWindow(file, start, size, &text))
            return err;
        int32_t used = 0;
        const MgErr err = scan(text, &used);
        if (int32_t(text.size()) < size || HasNextValue(text, used)) {
            const MgErr failed = SeekPlace(file, start + used);
            return err ? err : failed;
        }
    }
}

static MgErr ScanFile(File file, OrNull<LStrHandle> format, const FormatArguments& outputs, OrNull<const void* const*> defaults,
                      OrNull<int32_t*> failIndex)
{
    const auto scan = [&](std::string_view text, int32_t* used) { return ReadValues(format, outputs, defaults, text, true, failIndex, used); };
    MgErr err;
    return ScanAhead(file, scan, &err) ? err : ScanWindows(file, scan);
}

MgErr DoFilScanfNode(OrNull<LStrHandle> format, uintptr_t file, Bool32 isPath, OrNull<uint32_t*> refnumOut, int32_t count,
                     OrNull<int32_t*> failIndex, OrNull<const void* const*> defaults, OrNull<const ArgumentRecord*> outputs,
                     OrNull<const DSTM*> typeMap)
{
    FileArgument from(file, isPath, kOpenFile, kFMReadOnly, refnumOut);
    if (from.Error())
        return Negative(from.Error());
    const FormatArguments arguments(outputs ? std::max(count, 0) : 0, outputs, typeMap);
    return Negative(from.Close(ScanFile(from.Stream(), format, arguments, defaults, failIndex)));
}
