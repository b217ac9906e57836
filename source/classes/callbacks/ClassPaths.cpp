// Between a class's value and the file of its library.
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "context/ContextApi.h"
#include "core/JQExcept.h"
#include "core/threads/ThThread.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "headless/interfaces/IAppServerExec.h"
#include "libraries/LibraryLoader.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/graph/LoadState.h"
#include "loading/containers/Containers.h"
#include "text/strings/StringUtils.h"

extern "C" {

MgErr JQClassMyMutationHistoryToG(const UDClassInstPtr* value, UHandle* history)
{
    return value && value->GetClass() && history ? UDClassMutationHistoryToG(value->GetClass(), history) : kArgErr;
}

MgErr JQClassMyMutationHistoryFromG() { return kNotSupportedErr; }

MgErr JQClassPathFromInstance(const UDClassInstPtr* value, Path* path)
{
    const OMUDClass* const cls = value ? value->GetClass() : nullptr;
    if (!cls || !path || !FIsAPathOfType(*path, kNotAPathCode))
        return kArgErr;
    if (cls->IsPlaceholder())
        return kPlaceholderClassErr;
    return CodeOf([&]() -> MgErr {
        PathRef found(PathRef::kAbsolute);
        const LinkIdentity& identity = cls->GetIdentity();
        if (cls != UltimateBaseClass())
            found = identity.HasEmptyPath() || !identity.GetPath() ? PathRef(identity.FileName(), PathRef::kStringUnix) : PathRef(identity.GetPath());
        return found.CopyToPath(path);
    });
}

}  // extern "C"

// -- A class by its path

static MgErr ClassFromLibrary(const UDClassLibrary* library, const JQContext* context, OMUDClass** cls)
{
    if (library->IsBad())
        return kBadLibraryErr;
    if (library->Identity().GetContext() != context)
        return kOtherContextErr;
    if (!library->GetClass())
        return kPlaceholderClassErr;
    *cls = library->GetClass();
    return kNoErr;
}

static MgErr DefaultInstanceFromLibrary(const UDClassLibrary* library, const JQContext* context, UDClassInstPtr* value)
{
    OMUDClass* cls = UltimateBaseClass();
    const MgErr err = ClassFromLibrary(library, context, &cls);
    value->PointToDefaultDefault(cls);
    return err ? err : value->SeparateFromDefaultDefault();
}

static MgErr LoadClassLibrary(const PathRef& path, JQContext* context, int32_t options, UDClassInstPtr* value)
{
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, context);
    const AutoCloseOperation closing;
    LoadState load(identity, LoadStateFlags(uint32_t(options) | LoadStateFlags::kTopLevelNoQual));
    MgErr err = kNoErr;
    LinkObj* const library = LoadLibraryForRef(&err, identity, &load);
    if (!library)
        return err ? err : kNotFoundErr;
    if (library->InheritsFrom(UDClassLibrary::kType))
        return DefaultInstanceFromLibrary(static_cast<UDClassLibrary*>(library), context, value);
    (void)PostCloseOrPurgeLinkObj(library, true, false, false);  // it goes with the next close, at the latest
    return kNotClassLibraryErr;
}

extern "C" MgErr JQClassDefaultInstanceFromPath(ConstPath path, uint32_t application, int32_t loadOptions, UDClassInstPtr* value)
{
    if (!Component<IAppServerExec>::IsProvided() || !ThIsStartUpThread())  // libraries load on the main thread only
        return kNotSupportedErr;
    if (!path || !value || !UltimateBaseClass())
        return kArgErr;
    const MgErr err = CodeOf([&]() -> MgErr {
        const int32_t existence = FindPlace(*path, nullptr).exists;
        if (existence != kFileThere)
            return existence == kNothingThere ? MgErr(kNotFoundErr) : kNotClassLibraryErr;
        JQContext* const context = Component<IAppServerExec>::Get().GetContextFromAppRef(application);
        return context ? LoadClassLibrary(*path, context, loadOptions, value) : kNoContextErr;
    });
    if (err && !value->IsDefaultDefaultOf(UltimateBaseClass()))
        value->PointToDefaultDefault(UltimateBaseClass());
    return err;
}
