#include "loading/PathRedirection.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "files/manager/FListDir.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include <optional>

PathRedirection::PathRedirection(const PathRef& applicationFolder) : m_applicationFolder(applicationFolder)
{
    PathRef folder = applicationFolder;
    folder.Append("ComponentSpecifications");
    std::vector<FolderEntry> entries;
    (void)ListFolder(&folder, 0, &entries);  // mostly the folder doesn't exist
    for (const FolderEntry& entry : entries) {
        if (!(entry.flags & kListedFile) || !PathRef::StringsEqual(PathRef::GetExtension(entry.name), "ini", kIgnoreCase))
            continue;
        PathRef file = folder;
        file.Append(entry.name);
        ReadComponentFile(file);
    }
}

void PathRedirection::ReadComponentFile(const PathRef& file)
{
    constexpr size_t kMostFolders = 10;
    PathRef replaced;
    if (CfgGetDefaultFrom(&file, kCfgPath, "ReplacePath", &replaced))
        return;
    if (m_replaced.size() < kMostFolders)
        m_replaced.push_back(replaced);
    else
        DBG_REPORT(kDWarn, "path mapping failure - too many ComponentSpecifications files");
}

PathRef PathRedirection::Redirect(const PathRef& path) const
{
    for (const PathRef& folder : m_replaced) {
        PathRef relative, redirected;
        if (folder.Depth() > 0 && path.IsWithin(folder, kIgnoreCase) && !FRelPath(&folder, &path, &relative) &&
            !FAddPath(&m_applicationFolder, &relative, &redirected))
            return redirected;
    }
    return path;
}

static std::optional<PathRedirection> gRedirection;
static bool gIsRead;

static void ReadOwnRedirection()
{
    PathRef folder;
    Path applicationFolder = &folder;
    if (ReadSetting("enableFileRedirection") && !FAppPath(&applicationFolder))
        gRedirection.emplace(folder);
    gIsRead = true;
}

void EndRedirection()
{
    gRedirection.reset();
    gIsRead = false;
}

PathRef RedirectPath(const PathRef& path)
{
    if (!gIsRead)
        ReadOwnRedirection();
    return gRedirection ? gRedirection->Redirect(path) : path;
}
