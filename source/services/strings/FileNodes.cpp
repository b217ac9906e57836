#include "services/strings/FileNodes.h"
#include "core/JQExcept.h"
#include "files/manager/FilePlaces.h"
#include "services/files/FileArgument.h"
#include "services/strings/FormatNodes.h"
#include <algorithm>

static MgErr Negative(MgErr err) { return err == kMemErr || err < 0 ? err : MgErr(-err); }

MgErr DoFilPrintfNode(LStrHandle format, uintptr_t file, int32_t isPath, uint32_t* refnumOut, int32_t count, int32_t* failIndex,
                      const ArgumentRecord* arguments, const DSTM* typeMap)
{
    std::string text;
    if (const MgErr err = PrintValues(format, count, failIndex, arguments, typeMap, true, &text))
        return Negative(err);
    FileArgument to(file, isPath, kReplaceOrCreateFile, kFMReadWrite, refnumOut);
    return Negative(to.Error() ? to.Error() : to.Close(to.Write(text.data(), int32_t(text.size()))));
}

// The bytes from there on, as many as there are.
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

// Whether the text decides about the next value, which white space may stand in front of.
static bool HasNextValue(const std::string& text, int32_t used)
{
    constexpr size_t kLongestNumber = 2048;
    const size_t next = text.find_first_not_of(" \t\f\r\n", size_t(used));
    return next != text.npos && text.size() - next >= kLongestNumber;
}

// Reads a part of the file first, and a larger one when the values may go on behind it.
static MgErr ScanFile(File file, LStrHandle format, const FormatArguments& outputs, const void* const* defaults, int32_t* failIndex)
{
    constexpr int32_t kFirstWindow = 0x1000;  // mostly a line at a time is read
    int64_t start = 0;
    if (const MgErr err = FMTell64(file, &start))
        return err;
    for (int32_t size = kFirstWindow;; size = size > INT32_MAX / 8 ? INT32_MAX : size * 8) {
        std::string text;
        if (const MgErr err = ReadWindow(file, start, size, &text))
            return err;
        int32_t used = 0;
        const MgErr err = ReadValues(format, outputs, defaults, text, true, failIndex, &used);
        if (int32_t(text.size()) < size || HasNextValue(text, used)) {
            const MgErr failed = SeekPlace(file, start + used);
            return err ? err : failed;
        }
    }
}

MgErr DoFilScanfNode(LStrHandle format, uintptr_t file, int32_t isPath, uint32_t* refnumOut, int32_t count, int32_t* failIndex,
                     const void* const* defaults, const ArgumentRecord* outputs, const DSTM* typeMap)
{
    FileArgument from(file, isPath, kOpenFile, kFMReadOnly, refnumOut);
    if (from.Error())
        return Negative(from.Error());
    const FormatArguments arguments(outputs ? std::max(count, 0) : 0, outputs, typeMap);
    return Negative(from.Close(ScanFile(from.Stream(), format, arguments, defaults, failIndex)));
}
