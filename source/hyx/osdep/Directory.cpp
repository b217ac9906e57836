/*
 * Takes apart and joins paths, and creates, tests and removes folders. The path functions look at
 * the text alone and share templates for both string types. The functions that change folders come
 * in two forms: one returns the target's result, the other throws. CreateParentDirectories builds
 * on both groups.
 */
#include "hyx/osdep/Directory.h"
#include "core/JQExcept.h"
#include "hyx/Exception.h"
#include "platform/FileSystem.h"

namespace fq::hyx::osdep {

static constexpr char kDirectoryFile[] = "fq/hyx/osdep/Directory";

// Path texts

template <class Text> static bool IsAbsolute(const Text& path)
{
    // A device name may come before the root: in "dev:/a" the colon is at 3 and the root at 4.
    // "dev:a" isn't absolute, nor is "dev:", where the root would lie past the end.
    size_t colon = path.find(':');
    size_t root = colon == Text::npos ? 0 : colon + 1;
    return root < path.size() && path[root] == '/';
}
bool IsAbsolutePath(const String& path) { return IsAbsolute(path); }
bool IsAbsolutePath(const WString& path) { return IsAbsolute(path); }

template <class Text> static Text Join(const Text& base, const Text& relative)
{
    // An empty base must not add a separator, which would make the relative path absolute.
    if (base.empty() || IsAbsolute(relative))
        return relative;
    return base.view().ends_with('/') ? base + relative : base + Text(1, '/') + relative;
}
String JoinPaths(const String& base, const String& relative) { return Join(base, relative); }
WString JoinPaths(const WString& base, const WString& relative) { return Join(base, relative); }

void AppendSeparator(WString& path)
{
    // An empty path would otherwise turn into "/", the root.
    if (path.empty())
        throw exception::InvalidArgument(kDirectoryFile, __LINE__);
    if (!path.view().ends_with(u'/'))
        path.append(1, u'/');
}

WString FileNamePart(const WString& path)
{
    return WString(path, path.view().rfind(u'/') + 1);  // npos + 1 is 0
}

WString SharedLibraryFileName(const WString& path)
{
    WString name = FileNamePart(path);
    // Looks for the dot in the last name alone: "/v1.2/lib" becomes "/v1.2/lib.out". A path that
    // ends with "/" has no name and stays as it is.
    return name.empty() || name.find(u'.') != WString::npos ? path : path + u".out";
}

// Folders

int32_t MakeDirectory(const String& path) { return target::mkdir(path.c_str()); }
int32_t RemoveDirectory(const String& path) { return target::rmdir(path.c_str()); }

bool IsDirectory(const WString& path)
{
    target::FileStatus status;
    // The order matters: the status is filled in by stat and must not be read if that fails.
    return IsAbsolutePath(path) && !target::stat(String(path).c_str(), &status) && status.IsFolder();
}

void CreateDirectoryOrThrow(const WString& path)
{
    int32_t result = MakeDirectory(path);
    if (!result)
        return;
    if (ErrnoToMgErr(result) == kExistsErr)
        throw exception::ObjectAlreadyExists(kDirectoryFile, __LINE__);
    throw exception::AccessDenied(path, kDirectoryFile, __LINE__);
}

void RemoveDirectoryOrThrow(const WString& path)
{
    if (RemoveDirectory(path))
        throw exception::AccessDenied(path, kDirectoryFile, __LINE__);
}

void CreateParentDirectories(const WString& absolutePath)
{
    if (!IsAbsolutePath(absolutePath))
        throw exception::InvalidArgument(kDirectoryFile, __LINE__);
    // The search starts after the root, which is never created itself. For "dev:/a/b/c" the loop
    // handles "dev:/a" and then "dev:/a/b", so each folder finds its parent in place.
    size_t root = absolutePath.find(u'/');
    for (size_t end = absolutePath.find(u'/', root + 1); end != WString::npos; end = absolutePath.find(u'/', end + 1)) {
        WString folder(absolutePath, 0, end);
        if (!IsDirectory(folder))
            CreateDirectoryOrThrow(folder);
    }
}

}  // namespace fq::hyx::osdep
