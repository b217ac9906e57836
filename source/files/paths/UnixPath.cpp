#include "files/paths/UnixPath.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/PathItem.h"
#include <cctype>
#include <cstring>

static MgErr RefuseLength()
{
    DBG_REPORT(kDWarn, "path name exceeds maximum length of " << kMaxUnixPath << " characters");
    return kArgErr;
}

// From the last name up, as far as the text has room: a path may have any number of names.
static MgErr CheckNames(const PathRef& path)
{
    size_t length = 2;
    for (const PathItemElement* item = path.Item(); PathItemDepth(item) > 0; item = item->Parent()) {
        length += 1 + item->Name().size();
        if (length > kMaxUnixPath)
            return RefuseLength();
        if (item->Name().find_first_of(std::string_view("/\0", 2)) != std::string::npos)
            return kArgErr;
    }
    return kNoErr;
}

// The drive's letter may have come from a text of another system.
static void LowerDriveLetter(char* text)
{
    if (text[0] == '/' && std::isupper(static_cast<unsigned char>(text[1])) && (text[2] == '/' || !text[2]))
        text[1] = char(std::tolower(static_cast<unsigned char>(text[1])));
}

MgErr FPathToUnixCStr(ConstPath path, char text[kMaxUnixPath])
try {
    text[0] = 0;
    if (!FIsAbsPath(path))
        return kArgErr;
    if (MgErr err = CheckNames(*path))
        return err;
    std::string unixText;
    if (MgErr err = path->ToStringCore(&unixText, PathRef::kStringUnix))
        return err;
    if (unixText.size() + 2 > kMaxUnixPath)
        return RefuseLength();
    std::memcpy(text, unixText.c_str(), unixText.size() + 1);
    LowerDriveLetter(text);
    return kNoErr;
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}

MgErr CheckedFileCall(int32_t result) { return result < 0 ? ErrnoToMgErr(-1) : kNoErr; }

MgErr UnixPath::Stat(target::FileStatus* status) const { return m_error ? m_error : CheckedFileCall(target::stat(m_text, status)); }
