#include "app/events/OpenDocument.h"
#include "app/events/WEvent.h"
#include "app/folders/StandardFolders.h"
#include "context/ContextApi.h"
#include "context/FileTypes.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "linker/LinkerImports.h"
#include "linker/graph/LoadState.h"
#include "loading/PathRedirection.h"
#include "loading/containers/Containers.h"

MgErr GetDocumentType(const PathRef& path, QuadChar* type)
{
    constexpr QuadChar kAmalgamation = MakeQuadChar("JQSC");
    return CodeOf([&]() -> MgErr {
        if (PathRef::GetTypeFromExtension(path.Name()) == kAmalgamation)
            return *type = kAmalgamation, kNoErr;
        if (!path.Exists())
            return FileInContainer(path, type);
        if (!RGetFileTypeAndCreator(&path, type, nullptr))
            return kNoErr;
        FileInfoRec info;
        const MgErr err = FGetInfo(&path, &info);
        *type = err ? 0 : info.type;
        return err;
    });
}

MgErr OpenDocument(const PathRef& path, JQContext* context, int16_t flags)
{
    QuadChar type = 0;
    if (const MgErr err = GetDocumentType(path, &type))
        return err;
    const OpenFileProc open = FindFileTypeHandler(type);
    return open ? CodeOf([&] { return open(path, context, flags); }) : kNotSupportedErr;
}

MgErr OpenDocumentList(const std::vector<PathRef>& paths, JQContext* context)
{
    const LoadState load(LinkIdentity::GetEmptyLinkIdentity(), LoadStateFlags::kIsATopLevelLoad);
    MgErr first = kNoErr;
    for (const PathRef& path : paths) {
        const MgErr err = OpenDocument(path, context, 0);
        first = first ? first : err;
        if (err == kCancelledErr)
            break;
    }
    return first;
}

// -- Opening by an event

// Makes a relative path absolute: from the working folder if the file exists there, otherwise from the
// engine's folder.
static MgErr MakeAbsolute(PathRef* path)
{
    if (!path->IsOfType(PathRef::kRelative))
        return kNoErr;
    PathRef folder(PathRef::kAbsolute), file;
    if (Path out = &folder; FGetWorkingDir(&out)) {
        DBG_REPORT(kDPrintf, "weOpenDoc: relPath: Couldn't get working dir");
        return kFailureErr;
    }
    MgErr err = FAddPath(&folder, path, &file);
    if (!err && !file.Exists())
        err = FLibDir(&folder, nullptr) ? kFailureErr : FAddPath(&folder, path, &file);
    if (!err)
        *path = file;
    return err;
}

static MgErr Open(PathRef path, JQContext* context, const WEvent& event)
{
    if (const MgErr err = MakeAbsolute(&path))
        return err;
    path = RedirectPath(path);
    (void)Component<IPaths>::Get().PseudoPathToPath(&path, context->TargetLibChain());
    const bool showsProgress = event.document.window != wAPPWIND;
    IProgressProc& progress = Component<IProgressProc>::Get();
    const int32_t shown = showsProgress ? progress.InstallLoadProgressProc(-1) : 0;
    const MgErr err = OpenDocument(path, context, event.document.flags);
    if (showsProgress)
        progress.UninstallLoadProgressProc(shown);
    return err;
}

void HandleOpenDocument(WEvent* event)
{
    JQContext* const context = event->document.context ? event->document.context : GetMyComputerJQContext();
    if (!event->document.path)
        return;
    if (!JQContext::IsValidContext(context)) {
        DBG_REPORT(kDPrintf, "weOpenDoc event has invalid JQContext = " << static_cast<const void*>(context));
    } else if (const MgErr err = CodeOf([&] { return Open(*event->document.path, context, *event); })) {
        DBG_REPORT(kDPrintf, "Could not open " << *event->document.path << ", error " << err);
    }
    FDestroyPath(&event->document.path);
}
