// A path as the operating system's text, for the calls of the file manager.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/FileSystem.h"

constexpr uint32_t kMaxUnixPath = 1024;  // includes the final zero byte and one spare byte

// Returns kArgErr, and an empty text, if the path is null, not absolute or too long, or if one of its names would
// be read as several.
MgErr FPathToUnixCStr(OrNull<ConstPath> absolutePath, char text[kMaxUnixPath]);

// Returns the longest first part of the path that fits into a text. A path from outside may have thousands of
// names more; looking for a file at each of them would report an error each time.
PathRef LongestUnixPart(const PathRef& path);

class UnixPath {
public:
    explicit UnixPath(OrNull<ConstPath> path) : m_error(FPathToUnixCStr(path, m_text)) {}
    // Also deletes the facts about the file that are cached with the path. Use for calls that change the file.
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

// Returns the error code of a file system call from its result; negative results mean failure.
MgErr CheckedFileCall(int32_t result);
