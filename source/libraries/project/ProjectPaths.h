// Paths in project files: relative to the file, or with the marker of a library folder.
#pragma once
#include "libraries/project/WideText.h"

class JQContext;

// The folder that a path lies in, or null for want of one.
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

// From version 0x08602025 on, paths are relative to the project file itself: a file beside it begins with a step up.
// Before, they were relative to its folder.

// Rewrites the path in place. noRelativize: only markers are put in, other paths stay absolute.
int32_t MakeProjectRelativePath(OrNull<ConstPath> projectFile, Path pathInOut, OrNull<const JQContext*> context, uint32_t version, bool noRelativize);

// The absolute path of a platform-independent text. projectFile may be null, and then a relative path gives kArgErr.
// *pathInOut may be null and is the caller's.
[[nodiscard]] MgErr ResolveProjectPathText(const char* text, OrNull<ConstPath> projectFile, uint32_t version, Path* path);

// The text of a path in another form. False: the engine's paths can't hold it, and *pathInOut stays.
bool ConvertPathText(const WideText& text, PathRef::StringType from, PathRef::StringType to, WideText* out);
