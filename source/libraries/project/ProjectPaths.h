// Paths in project files. They are relative to the file, or begin with the marker of a library folder.
#pragma once
#include "libraries/project/WideText.h"

class JQContext;

// The folder of a path; null if the path is null or has no folder.
class FolderPathHolder {
public:
    explicit FolderPathHolder(OrNull<ConstPath> path);
    FolderPathHolder(const FolderPathHolder&) = delete;
    FolderPathHolder& operator=(const FolderPathHolder&) = delete;
    ~FolderPathHolder();
    ConstPath Get() const { return m_folder; }

private:
    Path m_folder = nullptr;
};

// Since version 0x08602025, paths are relative to the project file itself, so the path of a file in the same folder
// begins with "..". Before, paths were relative to the folder of the project file.

// Rewrites the path in place. With noRelativize, a marker replaces a library folder, but all other paths remain
// absolute.
int32_t MakeProjectRelativePath(OrNull<ConstPath> projectFile, Path pathInOut, OrNull<const JQContext*> context, uint32_t version, bool noRelativize);

// Stores the absolute path for a platform-independent text. Returns kArgErr for a relative path if projectFile is null.
// *path may be null before the call, and belongs to the caller.
[[nodiscard]] MgErr ResolveProjectPathText(const char* text, OrNull<ConstPath> projectFile, uint32_t version, Path* path);

// Converts the text of a path to another form. Returns false, and doesn't change *out, if the engine's paths can't
// represent it.
bool ConvertPathText(const WideText& text, PathRef::StringType from, PathRef::StringType to, WideText* out);
