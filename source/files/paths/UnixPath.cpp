#include "files/paths/UnixPath.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include <cctype>
#include <cstring>

static bool HasForeignName(const PathRef& path)
{
    for (int32_t i = path.Depth() - 1; i >= 0; i--)
        if (path.ItemAt(i).find_first_of(std::string_view("/\0", 2)) != std::string::npos)
            return true;
    return false;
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
    if (!FIsAbsPath(path) || HasForeignName(*path))
        return kArgErr;
    std::string unixText;
    if (MgErr err = path->ToStringCore(&unixText, PathRef::kStringUnix))
        return err;
    if (unixText.size() + 2 > kMaxUnixPath) {
        DBG_REPORT(kDWarn, "path name exceeds maximum length of " << kMaxUnixPath << " characters");
        return kArgErr;
    }
    std::memcpy(text, unixText.c_str(), unixText.size() + 1);
    LowerDriveLetter(text);
    return kNoErr;
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}

MgErr CheckedFileCall(int32_t result) { return result < 0 ? ErrnoToMgErr(-1) : kNoErr; }

MgErr UnixPath::Stat(target::FileStatus* status) const { return m_error ? m_error : CheckedFileCall(target::stat(m_text, status)); }
