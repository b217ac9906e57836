/*
 * Opens units that are stored inside another unit's file, and loads units from sources in memory.
 * An owner in memory serves the unit from its open source; otherwise the owner's file is located
 * and the unit is copied out of it. An owner can itself be stored in another unit, so
 * OpenFromOwner and OpenNestedOwner call each other until they reach a unit with a file of its
 * own. The source that comes out doesn't depend on the owner's file, and whoever receives it must
 * close it.
 */
#include "loading/InstanceLoading.h"
#include "components/IRTProtocol.h"
#include "core/JQExcept.h"
#include "files/manager/FListDir.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkObj.h"
#include "loading/KQFiles.h"
#include "loading/LoadError.h"
#include "loading/LoadInstrument.h"
#include "loading/LoadSources.h"
#include "units/Gexon.h"
#include "units/instances/InstanceNames.h"

using LocaterResult = LoadState::LocaterResult;

MgErr OpenInstanceSourceByName(LoadInstrumentSource* owner, const InstanceKQTable& table, const std::string& name, LoadInstrumentSource** source)
{
    constexpr QuadChar kInstance = MakeQuadChar("KQNS");
    const int32_t id = table.FindByName(name);
    if (id < 0)
        return kNotFoundErr;
    UHandle data = nullptr;
    if (const MgErr err = owner->GetHandle(kInstance, id, &data))
        return err;
    if (!data)
        return kNotFoundErr;
    // The source gets its own copy of the bytes, so the handle is released here whether opening
    // worked or not, and the owner's file may be closed while the new source is in use.
    const MgErr err = OpenKQSourceFromHandle(source, data, kCopiesHandle);
    RRelease(data);
    return err;
}

static LocaterResult OpenFromLoadedOwner(const Gexon* owner, const std::string& name, LoadInstrumentSource** source)
{
    DBG_REPORT(kDPrintf, "Inferring ownerRF from ownerKQ " << owner << " in memory.");
    if (OpenInstanceSourceByName(owner->m_loadSource, owner->m_instances.table, name, source))
        return LoadState::kLocaterCleared;
    const bool isInPlace = !owner->m_linkObj || FPathEqual(owner->m_identity.GetRawPath(), owner->m_linkObj->Identity().GetRawPath());
    return isInPlace ? LoadState::kFoundWhereExpected : LoadState::kFoundBySearching;
}

static MgErr OpenFromFile(LoadInstrumentSource* owner, const std::string& name, LoadInstrumentSource** source)
{
    LoadErrorCode verdict = kLoadNoError;
    uint32_t version = 0;
    if (const MgErr err = owner->CheckVersion(0, &verdict, &version))
        return err;
    return OpenInstanceSourceByName(owner, InstanceKQTable(owner, &version), name, source);
}

// Opens a nested unit from what a host has sent. The host sends nested units along with the units inside them, but without the outer one.
static bool OpenFromDownload(const std::string& name, LoadInstrumentSource** source)
{
    LoadInstrumentSource* const download = Component<IRTProtocol>::Get().GetRTDownloadKQRf();
    return download && !CodeOf([&] { return OpenFromFile(download, name, source); });
}

static LocaterResult OpenNestedOwner(LinkIdentity* identity, LoadInstrumentSource** source, LoadState* load);

// `ownerFile` is null unless the owner's file is open already; `result` then says how that file was found.
static LocaterResult OpenFromOwner(LinkIdentity* identity, OrNull<LoadInstrumentSource*> ownerFile, LocaterResult result,
                                   LoadInstrumentSource** source, LoadState* load)
{
    const std::string name = identity->SimpleName();
    LinkIdentity ownerIdentity = ComputeOwnerIdentity(*identity);
    if (const Gexon* const owner = FindKQByIdentity(ownerIdentity)) {
        // If the loaded owner has no open source, the search below uses this identity, the loaded
        // owner's own, instead of the computed one.
        ownerIdentity = owner->m_identity;
        *identity = ComputeInstanceIdentity(owner->m_linkObj->Identity(), name);
        if (owner->m_loadSource)
            return OpenFromLoadedOwner(owner, name, source);
        DBG_REPORT(kDPrintf, "For optimal performance, you should never see this during a save or load, "
                             "only during user interaction with instance KQs.");
    }
    LoadInstrumentSource* located = nullptr;
    if (!ownerFile) {
        const bool isNested = IsEmbeddedInstanceIdentity(ownerIdentity);
        if (isNested && OpenFromDownload(name, source))
            return LoadState::kFoundWhereExpected;
        const auto locate = isNested ? OpenNestedOwner : LocateKQSource;
        result = locate(&ownerIdentity, &located, load);
        if (!located)
            return result;
        *identity = ComputeInstanceIdentity(ownerIdentity, name);
        ownerFile = located;
    }
    // Finding the owner isn't enough: if the unit can't be read from it, the result becomes
    // kLocaterCleared, whatever the search for the owner gave.
    if (CodeOf([&] { return OpenFromFile(ownerFile, name, source); }))
        result = LoadState::kLocaterCleared;
    // Only a file that was located here is closed. One passed in as `ownerFile` stays open for
    // OpenNestedOwner, which closes it.
    if (located)
        (void)located->Close(nullptr);  // it was only read
    return result;
}

// Searches from the outermost owner inwards and stops at the first that is missing, because a damaged file may name thousands.
static LocaterResult OpenNestedOwner(LinkIdentity* identity, LoadInstrumentSource** source, LoadState* load)
{
    QualifiedName name = identity->GetName();
    PathRef path(identity->GetPath());
    std::vector<std::string> inner;
    // Each level of nesting takes two parts off the name and one off the path. With two levels, a
    // name of five parts shrinks to three and then to one. `inner` then holds the innermost name
    // first, which is why the second loop runs through it backwards. The check of the depth ends
    // the loop if the path runs out before the name does.
    for (; IsInstanceFormatName(name) && path.Depth() > 0; path.Append("..")) {
        inner.push_back(name.GetLastPart());
        name.RemovePart(name.GetNumParts() - 1);
        name.RemovePart(name.GetNumParts() - 1);
    }
    if (IsInstanceFormatName(name) || name.GetNumParts() == 0)
        return LoadState::kLocaterCleared;
    LinkIdentity owner(name, identity->GetContext(), &path);
    LocaterResult result = LoadState::kLocaterCleared;
    LoadInstrumentSource* file = nullptr;
    for (auto part = inner.rbegin(); part != inner.rend(); ++part) {
        owner = ComputeInstanceIdentity(owner, *part);
        LoadInstrumentSource* opened = nullptr;
        // In the first round `file` is null, so OpenFromOwner finds the outermost owner itself.
        // Later rounds pass the open file and the result so far, so that, unless an owner is in
        // memory, the answer still says how the outermost file was found.
        result = OpenFromOwner(&owner, file, result, &opened, load);
        if (file)
            (void)file->Close(nullptr);
        file = opened;
        if (!file)
            return result;
    }
    *identity = owner;
    *source = file;
    return result;
}

LocaterResult OpenInstanceKQSource(LinkIdentity* identityInOut, LoadInstrumentSource** source, LoadState* load)
{
    // A name that ParseUniqueInstanceName recognises gives kLocaterCleared, and not
    // kLocaterNotRun, which would tell the caller that the unit has a file of its own.
    if (!IsEmbeddedInstanceIdentity(*identityInOut))  // older files named instances differently
        return ParseUniqueInstanceName(identityInOut->SimpleName(), nullptr, nullptr) ? LoadState::kLocaterCleared : LoadState::kLocaterNotRun;
    return OpenFromOwner(identityInOut, nullptr, LoadState::kLocaterCleared, source, load);
}

// -- Out of memory

Gexon* LoadKQFromSource(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** filledSourceInOut, OrNull<LoadState*> load)
{
    constexpr uint64_t kOwnFlags = LoadStateFlags::kNoErrorDialog | LoadStateFlags::kLoadFromMemory | LoadStateFlags::kDoNotCloseKQRF;
    constexpr uint64_t kInherited = LoadStateFlags::kLoadUDClassPrivData | LoadStateFlags::kRemoteDbgKQ;
    // This has to ask the caller's load, because the flag is always set for the load made here,
    // where the source is closed below and not by LoadInstrument.
    const bool keepsSource = load && load->flags.Has(LoadStateFlags::kDoNotCloseKQRF);
    Gexon* unit = nullptr;
    const MgErr thrown = CodeOf([&] {
        LoadStateFlags flags = kOwnFlags | (load ? load->flags.bits & kInherited : 0);
        ScopedLoadState scope(identity, flags, true, 0, load);
        scope.SetFlags(flags);
        unit = LoadInstrument(err, identity, filledSourceInOut, scope.Get());
    });
    // An error that LoadInstrument reported through `err` stays; only an exception replaces it.
    if (thrown)
        *err = thrown;
    if (*filledSourceInOut && !keepsSource)
        (void)std::exchange(*filledSourceInOut, nullptr)->Close(unit);  // it was only read
    return unit;
}

Gexon* ExtractAndLoadKQFromHandle(MgErr* err, const LinkIdentity& identity, UHandle bytes, OrNull<LoadState*> load)
{
    *err = kNoErr;
    if (Gexon* const loaded = FindKQByIdentity(identity)) {
        DBG_REPORT(kDWarnInternal, "ExtractAndLoadKQFromHandle : oops - KQ is already in memory");
        return loaded;
    }
    LoadInstrumentSource* source = nullptr;
    *err = OpenKQSourceFromHandle(&source, bytes, kCopiesHandle);
    Gexon* const unit = *err ? nullptr : LoadKQFromSource(err, identity, &source, load);
    // LoadKQFromSource leaves the source open for a load with kDoNotCloseKQRF. Nobody outside has
    // this pointer, so it is closed here in that case too.
    if (source)
        (void)source->Close(unit);
    return unit;
}

MgErr RemoveInstanceExtractionFiles()
{
    return CodeOf([&] {
        PathRef folder(PathRef::kAbsolute);
        std::vector<FolderEntry> entries;
        Path out = &folder;
        OrThrow(FTmpDir(&out));
        OrThrow(ListFolder(&folder, 0, &entries));
        for (const FolderEntry& entry : entries) {
            PathRef file = folder;
            file.Append(entry.name);
            // All three conditions must hold: a file instextr7.kq is removed, while instextr7.txt
            // and a folder named instextr7.kq stay.
            if (entry.flags & kListedFile && entry.name.starts_with("instextr") && entry.name.ends_with(".kq"))
                (void)FRemove(&file);  // if this fails, the file is deleted another time
        }
    });
}
