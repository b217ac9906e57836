#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathFunctions.h"
#include "text/strings/StringUtils.h"
#include <cstring>

// Returns the path's text. A null path is printed as "not a path".
static MgErr TextOf(OrNull<ConstPath> p, PathRef::StringType format, std::string* text)
{
    return CodeOf([&] { return (p ? *p : PathRef()).ToStringCore(text, format); });
}

MgErr FPathToText(OrNull<ConstPath> p, LStr* bufferInOut)
{
    std::string text;
    if (!bufferInOut)
        return kArgErr;
    if (const MgErr err = TextOf(p, PathRef::kStringDisplay, &text))
        return err;
    if (bufferInOut->cnt >= 0)
        MoveBlock(text.data(), bufferInOut->str, uint32_t(text.size()));
    bufferInOut->cnt = int32_t(text.size());
    return kNoErr;
}

MgErr FTextToPath(OrNull<const void*> text, int32_t length, Path* path)
{
    if (!path || length < 0)
        return kArgErr;
    return CodeOf([&] {
        const std::string copy(static_cast<const char*>(text), text ? size_t(length) : 0);
        return PathRef(copy, PathRef::kStringDisplay).CopyToPath(path);
    });
}

MgErr FStringToPath(OrNull<LStrHandle> text, Path* path) { return FTextToPath(LHStrBuf(text), LHStrLen(text), path); }
MgErr FFileSystemStringToPath(OrNull<LStrHandle> text, Path* path) { return FStringToPath(text, path); }

MgErr FFileSystemCStrToPath(const char* textOrNone, Path* path)
{
    if (textOrNone)
        return FTextToPath(textOrNone, StrLen(textOrNone), path);
    DBG_REPORT(kDWarn, "FFileSystemCStrToPath: don't pass NULL for text");
    return kArgErr;
}

static MgErr WriteText(OrNull<ConstPath> p, PathRef::StringType format, LStrHandle* out)
{
    std::string text;
    if (!out)
        return kArgErr;
    if (const MgErr err = TextOf(p, format, &text))
        return err;
    const uint32_t sizeWithZero = uint32_t(text.size()) + 1;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(out, kLStrHeader + sizeWithZero))
        return err;
    (**out)->cnt = int32_t(text.size());
    MoveBlock(text.c_str(), (**out)->str, sizeWithZero);
    return kNoErr;
}

MgErr FPathToDSString(OrNull<ConstPath> p, LStrHandle* text) { return WriteText(p, PathRef::kStringDisplay, text); }
MgErr FPathToAZString(OrNull<ConstPath> p, LStrHandle* text) { return FPathToDSString(p, text); }
MgErr FPathToFileSystemDSString(ConstPath p, LStrHandle* text) { return p ? FPathToDSString(p, text) : kArgErr; }
MgErr PathToUnixLStr(ConstPath p, LStrHandle* text) { return p ? WriteText(p, PathRef::kStringUnix, text) : kArgErr; }

char** PathToCString(OrNull<ConstPath> p)
{
    std::string text;
    char** handle = nullptr;
    if (TextOf(p, PathRef::kStringDisplay, &text))
        return nullptr;
    return DSCopyBlockToHandle(&handle, text.c_str(), uint32_t(text.size()) + 1) ? nullptr : handle;
}

char** PathToCStringEx(OrNull<ConstPath> p, int32_t unused) { return PathToCString(p); }

MgErr FPathToNewCStr(OrNull<ConstPath> p, char** out)
{
    constexpr uint32_t kLongestText = 1024;
    if (!out)
        return kArgErr;
    *out = nullptr;
    std::string text;
    if (const MgErr err = TextOf(p, PathRef::kStringDisplay, &text))
        return err;
    if (text.size() <= kLongestText)
        *out = static_cast<char*>(DSNewPtr(kLongestText + 4));
    if (!*out)
        return kMemErr;
    std::strcpy(*out, text.c_str());
    return kNoErr;
}

MgErr ConvertPathToPlatformIndependentText(ConstPath p, LStrHandle* out)
{
    std::string text;
    if (!p || !out)
        return kArgErr;
    const MgErr err = TextOf(p, PathRef::kStringPlatformIndependent, &text);
    return err ? err : ConvertStdStringToLStr(text, out);
}

MgErr ConvertPlatformIndependentTextToPath(Path* path, OrNull<const char*> textOrNone)
{
    if (!textOrNone)
        DBG_REPORT(kDPrintf, "ConvertPlatformIndependentTextToPathNew: NULL text passed in");
    return CodeOf([&] { return PathRef(textOrNone ? textOrNone : "", PathRef::kStringPlatformIndependent).CopyToPath(path); });
}

MgErr FPathToURL(ConstPath p, LStrHandle* url) { return kNotFoundErr; }

DebugStream& operator<<(DebugStream& stream, const PathRef& path)
{
    constexpr size_t kLongestText = 252;
    try {
        const std::string& text = path.ToString(PathRef::kStringDisplay);
        return text.size() > kLongestText ? stream << DbgFmtPStr(GetPathTooLongText())
                                          : stream.AppendRange(text.data(), text.data() + text.size());
    } catch (...) {
        const JQExcept except = GetExceptionInCatch(__FILE__, __LINE__);
        return stream << "<display path error=" << except.err() << " \"" << except.diag() << "\">";
    }
}

DebugStream& DebugStreamPutPath(DebugStream& stream, OrNull<ConstPath> p) { return p ? stream << *p : stream << "NULL"; }

ConstPStr GetPathTooLongText() { return reinterpret_cast<ConstPStr>("\017<path too long>"); }

void PathCStrToNative(char* text) {}
