// The text by which the operating system knows a path, for the calls of the file manager.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/FileSystem.h"

constexpr uint32_t kMaxUnixPath = 1024;  // with the zero byte and one to spare

// kArgErr: the path is not absolute, too long, or a name in it would read as several.
MgErr FPathToUnixCStr(OrNull<ConstPath> absolutePath, char text[kMaxUnixPath]);  // null, too, gets kArgErr and an empty text

// As much of the path, from its root, as has a text. A path from outside may have thousands of names more, and whoever asked for the file
// at each of them would have each reported as too long.
PathRef LongestUnixPart(const PathRef& path);

class UnixPath {
public:
    explicit UnixPath(OrNull<ConstPath> path) : m_error(FPathToUnixCStr(path, m_text)) {}
    // For calls that change what the path's item remembers of the file system.
    static UnixPath Fresh(OrNull<ConstPath> path)
    {
        if (path)
            path->PurgeCache();
        return UnixPath(path);
    }

    MgErr Error() const { return m_error; }
    operator const char*() const { return m_text; }
    MgErr Stat(target::FileStatus* status) const;

private:
    char m_text[kMaxUnixPath];
    MgErr m_error;
};

// The code of a call that returned result: negative means failure.
MgErr CheckedFileCall(int32_t result);
