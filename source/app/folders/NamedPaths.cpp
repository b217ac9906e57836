#include "app/folders/NamedPaths.h"
#include "app/folders/StandardFolders.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/manager/SystemDirs.h"

static void Name(const char* name, MgErr (*getPath)(Path*))
{
    Path path = nullptr;
    const MgErr err = getPath(&path);
    const PathRef folder = path ? *path : PathRef();
    PathRef::DisposePath(&path);
    OrThrow(err);
    (void)folder.RegisterNamedPath(name);  // the first start in a process registers the names
}

MgErr jqNamedPathRefs::Register()
{
    const MgErr err = CodeOf([] {
        Name(kResource, FResDir);
        Name(kMainKQLib, [](Path* path) {
            const MgErr made = PathRef().CopyToPath(path);
            return made ? made : FKQLibDir(*path, nullptr);
        });
        Name(kTemporaryDirectory, FTmpDir);
        Name(PathRef::kTempDir, FGetTempDir);
        Name(PathRef::kApplicationPath, FGetAppPath);
    });
    if (err)
        DBG_REPORT(kDWarn, "Can't form all jqNamedPathRefs");
    return err;
}
