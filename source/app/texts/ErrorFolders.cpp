#include "app/texts/ErrorFolders.h"
#include "app/folders/PseudoPaths.h"
#include "app/folders/StandardFolders.h"
#include "core/JQExcept.h"
#include "diagnostics/errors/ErrorTexts.h"

static void AddErrorFolders(std::vector<PathRef>* folders)
{
    constexpr int32_t kErrorsDir = 15;
    PathRef errors(PathRef::kAbsolute);
    folders->push_back(!FGetSpecialDir(kErrorsDir, &errors) && errors.Depth() ? errors : PathRef());
    for (const FolderFunction find : {FProjectDir, FUserLibrarySetting}) {
        PathRef folder(PathRef::kAbsolute);
        OrThrow(find(&folder, nullptr));
        folder.Append("errors");
        folders->push_back(folder);
    }
}

MgErr StartErrorFolders()
{
    gAddErrorFolders = AddErrorFolders;
    return kNoErr;
}
void StopErrorFolders() { gAddErrorFolders = nullptr; }

MgErr GetErrorPaths(PathArrayHandle* folders)
{
    if (!folders)
        return kArgErr;
    IPaths& paths = *GetPathsInterface();
    paths.DisposePathArray(folders);
    const MgErr err = CodeOf([&] {
        for (const PathRef& folder : ErrorFolders())
            OrThrow(paths.InsertIntoPathArray(folders, &folder, INT32_MAX));
    });
    if (err)
        paths.DisposePathArray(folders);
    return err;
}
