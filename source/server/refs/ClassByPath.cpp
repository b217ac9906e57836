/*
 * Gets the default instance of a class whose library is named by a path.
 * JQClassDefaultInstanceFromPath checks its arguments and passes the work to the main thread,
 * where the file and the application's context are looked up, the library is loaded through the
 * linker, and the value is pointed at the class. A library that was already in memory is first
 * completed with classes it lacks. After a failed load the value is left at the default of the
 * ultimate base class, so it still refers to an existing class.
 */
#include "server/refs/ClassByPath.h"
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "components/IAppServerExec.h"
#include "context/ContextApi.h"
#include "core/JQExcept.h"
#include "files/manager/FileManager.h"
#include "libraries/LibraryLoader.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "loading/containers/Containers.h"
#include "server/methods/OpenKQFromBuffer.h"
#include "server/refs/OnMainThread.h"

static MgErr ClassFromLibrary(const UDClassLibrary* library, const JQContext* context, OMUDClass** cls)
{
    // *cls is written only on success; DefaultInstanceFromLibrary relies on keeping its own class
    // after an error.
    if (library->IsBad())
        return kBadLibraryErr;
    if (library->Identity().GetContext() != context)
        return kOtherContextErr;
    // A library without a class just holds the place of one that couldn't be loaded.
    if (!library->GetClass())
        return kPlaceholderClassErr;
    *cls = library->GetClass();
    return kNoErr;
}

static MgErr DefaultInstanceFromLibrary(const UDClassLibrary* library, const JQContext* context, UDClassInstPtr* value)
{
    // After an error this is still the base class, so the value is pointed at a real class in both
    // cases. It is separated from the shared default only on success.
    OMUDClass* cls = UltimateBaseClass();
    const MgErr err = ClassFromLibrary(library, context, &cls);
    value->PointToDefaultDefault(cls);
    return err ? err : value->SeparateFromDefaultDefault();
}

// Loads the classes that the data of the library and its ancestors contain, and the first missing parent. A class that was already loaded
// may lack one whose file couldn't be read then.
static MgErr LoadMissingClasses(UDClassLibrary* library, LoadState* load)
{
    for (; library; library = library->GetParentClassLibrary()) {
        LoadClassesInData(library, load);
        // The walk goes from child to ancestors and ends at the first link without a target. If C
        // inherits from B and B's parent is missing, C and B are handled and then the parent is
        // tried again. The flag must be cleared first, because it records the earlier attempt.
        if (UDClassLibInheritsLinkRef* const toParent = library->GetInheritsRef(); toParent && !toParent->GetRefee()) {
            toParent->ClearFlags(kRefLoadTried);
            return toParent->LoadRefee(load);
        }
    }
    return kNoErr;
}

static MgErr LoadClassLibrary(const PathRef& path, JQContext* context, int32_t options, UDClassInstPtr* value)
{
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, context);
    const AutoCloseOperation closing;
    LoadStateFlags flags = LoadStateFlagsFromMask(options);
    flags.Set(LoadStateFlags::kTopLevelNoQual);
    LoadState load(identity, flags);
    MgErr err = kNoErr;
    // This holds the library only if the load below creates it. If it was already in memory, the
    // watcher stays empty.
    LinkObjWatcher made(nullptr);
    LinkObj* const library = LoadLibraryForRef(&err, identity, &load, {.made = &made});
    // A null result without an error code must still be reported as a failure.
    if (!library)
        return err ? err : kNotFoundErr;
    if (library->InheritsFrom(UDClassLibrary::kType)) {
        auto* const cls = static_cast<UDClassLibrary*>(library);
        // A library that was just created has had its load attempt, so only one that was there
        // before is searched for gaps.
        err = made.Get() ? kNoErr : LoadMissingClasses(cls, &load);
        if (!err)
            err = DefaultInstanceFromLibrary(cls, context, value);
        // Only a library created by this call is removed; one that was loaded earlier may have
        // other users.
        if (err && made.Get())
            (void)made.Get()->Purge(0, 1);  // no value uses the library, and the next attempt may find the parent that was missing
        return err;
    }
    (void)PostCloseOrPurgeLinkObj(library, true);  // if it can't be closed now, the next close operation does it
    return kWrongFileKindErr;
}

static MgErr FindAndLoad(ConstPath path, uint32_t application, int32_t options, UDClassInstPtr* value)
{
    // A missing file and something that isn't a file, such as a folder, give different errors,
    // before the linker is involved.
    const FileExistence existence = FindPlace(*path, nullptr).exists;
    if (existence != kFileThere)
        return existence == kNothingThere ? kNotFoundErr : kWrongFileKindErr;
    JQContext* const context = Component<IAppServerExec>::Get().GetContextFromAppRef(application);
    const MgErr err = context ? LoadClassLibrary(*path, context, options, value) : kNoContextErr;
    if (!err)  // if only the value uses the class, both are deleted together
        value->GetClass()->GetLibrary()->UpdateHeldByMethods();
    return err;
}

MgErr JQClassDefaultInstanceFromPath(ConstPath path, uint32_t appRef, int32_t loadOptions, UDClassInstPtr* value)
{
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    // These errors return before the value is touched. The base class must exist, because the
    // cleanup below points the value at it.
    if (!path || !value || !UltimateBaseClass())
        return kArgErr;
    const auto load = [=] {
        // The inner CodeOf turns an exception into a code here, so the value is reset after a
        // throw as well.
        const MgErr err = CodeOf([=] { return FindAndLoad(path, appRef, loadOptions, value); });
        if (err && !value->IsDefaultDefaultOf(UltimateBaseClass()))
            value->PointToDefaultDefault(UltimateBaseClass());
        // The 0 stands in for a reference, as none is opened here; just the error is used.
        return OpenedRef{err, 0};
    };
    // This waits for the result, so the pointers copied into the lambda stay valid. The outer
    // CodeOf covers exceptions from the handover itself.
    return CodeOf([&] { return OpenOnMainThread(load).err; });
}
