// The operations on classes that the loader calls.
#include "classes/api/MemberLinkRefs.h"
#include "classes/library/PendingClasses.h"
#include "classes/library/UDClassLibrary.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceManager.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"

static MgErr OpenPrivateDataCtlImage(const std::string& image, OrNull<int32_t*> refnum)
{
    if (image.empty())
        return kArgErr;
    AutoDSHandle<UHandle> bytes;
    MgErr err = DSCopyBlockToHandle(bytes.Slot(), image.data(), int32_t(image.size()));
    if (!err)
        err = ROpenMemFile(bytes, kFMReadOnly, refnum, nullptr, nullptr);
    if (!err)
        (void)bytes.Detach();  // the file owns the bytes now
    return err;
}

// If the control's name doesn't contain its libraries, only the path identifies it and its class.
static LinkIdentity ClassOfControl(const LinkIdentity& control, const PathRef& library)
{
    QualifiedName name = control.GetName();
    if (name.GetNumParts() > 1)
        name.RemovePart(name.GetNumParts() - 1);
    else
        name = QualifiedName(library.Name());
    return LinkIdentity::LinkIdentityOrEmptyPath(name, control.GetContext(), &library);
}

static MgErr ExtractFrom(const LinkIdentity& identity, bool byPlace, OrNull<int32_t*> refnum)
{
    LinkObj* const known = byPlace ? LinkObjFindByNameEx(identity, UDClassLibrary::kType) : LinkObjFindByName(identity, UDClassLibrary::kType);
    if (known)
        return OpenPrivateDataCtlImage(static_cast<const UDClassLibrary*>(known)->FlattenedPrivateDataCTL(), refnum);
    MgErr err = kNoErr;
    const ScopedLoadState load(identity, byPlace ? LoadStateFlags::kTopLevelNoQual : LoadStateFlags::kNone, true, 0, gLoadState);
    LinkObj* const loaded = LoadLibraryForRef(&err, identity, load.Get());
    if (!loaded || !loaded->InheritsFrom(UDClassLibrary::kType))
        return err ? err : kNotFoundErr;
    err = OpenPrivateDataCtlImage(static_cast<const UDClassLibrary*>(loaded)->FlattenedPrivateDataCTL(), refnum);
    (void)loaded->Purge(0, 1);  // unloads it, unless it has other users by now
    return err;
}

// Returns true while one of the library's members is being loaded. Such a unit can't be linked with the class yet, so the class is created
// when the last member is loaded.
static bool IsMemberBeingLoaded(UDClassLibrary* library)
{
    for (LinkRefIterator refs(library->GetRefs(), UDClassLibToKQLinkRef::kType); refs.More(); refs.Next())
        if (IsBeingLoaded(refs.Current()->Identity()))
            return true;
    return false;
}

static MgErr MakeWaitingClassOf(LinkObj* object, OrNull<LoadState*> load)
{
    auto* const library = object->InheritsFrom(UDClassLibrary::kType) ? static_cast<UDClassLibrary*>(object) : nullptr;
    if (!library || !library->Creation().IsCreationPending() || IsMemberBeingLoaded(library))
        return kNoErr;
    library->Creation().SetCreationPending(false);
    return ClassCreation::UDClassPatchAll(load);
}

IClassLinker* GetClassLinker()
{
    static struct : IClassLinker {
        void DoDeferredWork(LoadState*) override { (void)UDClassAtomicLoader::ProcessPendingLibraries(); }
        void CompleteClasses() override { UDClassAtomicLoader::CompleteClasses(); }
        MgErr ExtractFromUDClassLibrary(const LinkIdentity& control, const PathRef& library, int32_t* refnum) override
        {
            return CodeOf([&] { return ExtractFrom(ClassOfControl(control, library), control.GetName().GetNumParts() == 1, refnum); });
        }
        MgErr MakeWaitingClass(LinkObj* library, LoadState* load) override { return MakeWaitingClassOf(library, load); }
    } linker;
    return &linker;
}
