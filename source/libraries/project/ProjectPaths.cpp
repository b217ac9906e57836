/*
 * Converts paths between the form kept in a project and absolute paths. MakeProjectRelativePath
 * and ResolveProjectPathText work in opposite directions and must choose the same base for a
 * version, or a stored path would resolve to another place. RelativizeUrl and AbsolutizeUrl apply
 * them to an item's text, and pass the text through if it is empty or the project doesn't convert
 * URLs. AbsolutizeUrl first tries to join plain texts and builds real paths only if that isn't
 * possible.
 */
#include "libraries/project/ProjectPaths.h"
#include "context/IPaths.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectDocument.h"
#include "types/core/variants/DataVersion.h"
#include <algorithm>

namespace {

constexpr uint32_t kRelativeToFileSince = 0x08602025;

// Frees the path on every way out of a function, early error returns included.
struct OwnedPath {
    ~OwnedPath() { FDestroyPath(&path); }
    Path path = nullptr;
};

// Leaves *text unchanged on failure, which ConvertPathText relies on.
bool TextOf(const PathRef& path, PathRef::StringType form, WideText* text)
{
    std::string narrow;
    if (path.ToStringCore(&narrow, form))
        return false;
    *text = WidenText(narrow);
    return true;
}

}  // namespace

FolderPathHolder::FolderPathHolder(OrNull<ConstPath> path)
{
    // FDirName works in place on the copy, so the caller's path stays as it is. If either step
    // fails, the copy is dropped and Get() returns null.
    if (path && (path->CopyToPath(&m_folder) || FDirName(m_folder, m_folder)))
        FDestroyPath(&m_folder);
}

FolderPathHolder::~FolderPathHolder() { FDestroyPath(&m_folder); }

int32_t MakeProjectRelativePath(OrNull<ConstPath> projectFile, Path pathInOut, OrNull<const JQContext*> context, uint32_t version, bool noRelativize)
{
    const FolderPathHolder folder(projectFile);
    // For the project /p/a and the file /p/x, the folder as base gives x, and the project file as
    // base gives ../x.
    const ConstPath base = noRelativize ? nullptr : VersionShouldMutate(version, kRelativeToFileSince) ? folder.Get() : projectFile;
    Component<IPaths>::Get().PathToPseudoOrRelPath(pathInOut, base, kFoldersOfLinks, JQContextGetTargetLibChain(context));
    return 0;
}

MgErr ResolveProjectPathText(const char* text, OrNull<ConstPath> projectFile, uint32_t version, Path* path)
{
    OwnedPath read;
    if (const MgErr err = ConvertPlatformIndependentTextToPath(&read.path, text))
        return err;
    // An absolute path needs no base, so it works without a project file too.
    if (!FIsAPathOfType(read.path, kRelPathCode))
        return read.path->CopyToPath(path);
    const FolderPathHolder folder(projectFile);
    const ConstPath base = VersionShouldMutate(version, kRelativeToFileSince) ? folder.Get() : projectFile;
    OwnedPath joined;
    joined.path = FEmptyPath(nullptr);
    // A missing base is the caller's error; otherwise the empty path couldn't be allocated.
    if (!base || !joined.path)
        return base ? kMemErr : kArgErr;
    const MgErr err = FAddPath(base, read.path, joined.path);
    return err ? err : joined.path->CopyToPath(path);
}

bool ConvertPathText(const WideText& text, PathRef::StringType from, PathRef::StringType to, WideText* out)
{
    std::string narrow;
    if (!NarrowText(text, &narrow))
        return false;
    // An exception of type JQExcept from the conversion becomes a plain false here.
    try {
        return TextOf(PathRef(narrow, from), to, out);
    } catch (const JQExcept&) {
        return false;
    }
}

bool CProjectData::RelativizeUrl(const WideText& text, WideText* out, OrNull<const JQContext*> context)
{
    *out = text;
    if (!m_convertsURLs || text.empty())
        return true;
    uint32_t version;
    std::string narrow;
    OwnedPath path;
    // If one of these steps fails, *out still holds the original text.
    if (!Succeeded(GetVersion(&version)) || !NarrowText(text, &narrow) || FTextToPath(narrow.data(), int32_t(narrow.size()), &path.path))
        return false;
    MakeProjectRelativePath(m_filePath, path.path, context, version, !m_relativizesPaths);
    // Fails for an empty relative path, because no text stands for it.
    return TextOf(*path.path, PathRef::kStringPlatformIndependent, out) && !out->empty();
}

// Does the work of ResolveProjectPathText on plain texts, because a library has thousands of paths. Returns false if real paths are needed
// after all.
static bool JoinTexts(std::string path, std::string_view relative, WideText* joined)
{
    // Leaves very short texts and those with a leading slash to the real path functions.
    if (path.empty() || relative.size() < 2 || relative.starts_with('/'))
        return false;
    // Takes one name at a time. With /p/a and ../x/b, the .. removes a, and the result grows to
    // /p/x and /p/x/b. The minimum keeps the last name, which has no slash behind it, from being
    // overrun.
    for (size_t end; !relative.empty(); relative.remove_prefix(std::min(end + 1, relative.size()))) {
        end = std::min(relative.find('/'), relative.size());
        const std::string_view name = relative.substr(0, end);
        if (name == "..") {
            path.resize(path.rfind('/'));
            // Nothing is left above the top folder, so /a with .. is handed back to the caller.
            if (path.empty())
                return false;
        } else if (!name.empty() && name != ".") {
            path.append("/").append(name);
        }
    }
    *joined = WidenText(path);
    return true;
}

bool CProjectData::AbsolutizeUrl(const WideText& text, WideText* out)
{
    *out = text;
    if (!m_convertsURLs || text.empty())
        return true;
    uint32_t version;
    std::string narrow;
    if (!Succeeded(GetVersion(&version)) || !NarrowText(text, &narrow))
        return false;
    // The shortcut starts from the project file's own path, so it only suits versions whose paths
    // are relative to the file.
    if (!VersionShouldMutate(version, kRelativeToFileSince) && JoinTexts(m_filePathText, narrow, out))
        return true;
    OwnedPath path;
    return ResolveProjectPathText(narrow.c_str(), m_filePath, version, &path.path) == kNoErr &&
           TextOf(*path.path, PathRef::kStringDisplay, out);
}
