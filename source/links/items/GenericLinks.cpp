/*
 * Manages the placeholders of generic units and reads the references to generics and to instances.
 * A reference to a generic carries a name and a GUID; loading it finds the placeholder of that
 * name or makes one. The lookup goes by name, so a reference that wants another version may have
 * to wait until the present placeholder is destroyed. The destructor then looks for such a
 * reference and posts work that makes the placeholder it wants. References to instances take the
 * usual way of loading a unit, with flags that keep it quiet.
 */
#include "links/items/GenericLinks.h"
#include "components/PostWork.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include <memory>

// -- Placeholders

namespace {
// Has its own name and version, because the reference that they come from may be gone when the
// posted work runs.
struct WantedGeneric {
    LinkIdentity identity;
    JQGuidType guid;
};
}  // namespace

static void LoadGuidLinkObj(std::unique_ptr<WantedGeneric> generic)
{
    // The work runs later, when the context may no longer exist, so it is checked before the
    // identity is used for loading. A null context passes the check.
    JQContext* const context = generic->identity.GetContext();
    if (context && !JQContext::IsValidContext(context))
        return;
    (void)CodeOf([&] {  // if memory is short, the references go on waiting
        LoadState load(generic->identity, LoadStateFlags::kNoDialog | LoadStateFlags::kOpenHidden | LoadStateFlags::kNoSearch);
        MgErr err = kNoErr;
        GUIDLinkObj* const placeholder = FindOrCreateGuidLinkObj(&err, generic->identity, generic->guid, &load);
        if (placeholder && !placeholder->GetRefdBy().Count())
            placeholder->Purge(0, 0);  // the object that needed the placeholder is deleted
        return err;
    });
}

static const KQToGUIDLinkObjLinkRef* FindOtherVersionWanted(const GUIDLinkObj* placeholder)
{
    // The bucket can hold references to other names, so the identity is compared as well.
    // References that are being removed, or whose refer is, no longer need a placeholder. The
    // first one left that wants another GUID is returned.
    for (LinkRefIterator refs(gBuckets[placeholder->Identity().GetBucket()].refs, KQToGUIDLinkObjLinkRef::kType); refs.More(); refs.Next()) {
        const auto* const ref = static_cast<KQToGUIDLinkObjLinkRef*>(refs.Current());
        if (!ref->IsBeingRemoved() && !ref->GetRefer()->HasFlags(kObjBeingRemoved) && ref->Identity() == placeholder->Identity() &&
            !GuidEquals(&ref->GetGuid(), &placeholder->GetGuid()))
            return ref;
    }
    return nullptr;
}

GUIDLinkObj::~GUIDLinkObj()
{
    const KQToGUIDLinkObjLinkRef* const ref = Component<IJQMain>::Get().IsAppExiting() ? nullptr : FindOtherVersionWanted(this);
    // The allocation gives null instead of throwing, because an exception must not leave the
    // destructor. No work is posted then, and the references go on waiting.
    std::unique_ptr<WantedGeneric> wanted(ref ? new (std::nothrow) WantedGeneric{ref->Identity(), ref->GetGuid()} : nullptr);
    // Posted instead of done here, because this placeholder is still being destroyed and the new
    // one takes the same name.
    if (wanted)
        (void)PostWork<LoadGuidLinkObj>({.disturbs = Disturbs::kEvents}, std::move(wanted));
}

LinkObj::ContainingLibraryResult GUIDLinkObj::CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                                     OrNull<const LinkIdentity**> identity)
{
    (void)LooseLinkObj::CheckContainingLibrary(type, library, identity);
    // The base's answer is replaced, but whatever it wrote through `library` and `identity` stays.
    return kNoLibraryAnswer;
}

GUIDLinkObj* FindOrCreateGuidLinkObj(MgErr* err, const LinkIdentity& identity, const JQGuidType& guid, OrNull<LoadState*> load)
{
    *err = kNoErr;
    // The lookup ignores `guid`, so the version found can be another one. A caller that depends on
    // the version must compare GetGuid().
    if (LinkObj* const found = LinkObjFindByName(identity, GUIDLinkObj::kType)) {
        (void)found->Resolve(load);  // references that fail go on waiting
        return static_cast<GUIDLinkObj*>(found);
    }
    GUIDLinkObj* placeholder = nullptr;
    *err = CodeOf([&] {
        // Assigned inside the callback, so it stays null if the allocation throws; CodeOf then
        // gives the error code.
        placeholder = new GUIDLinkObj(identity, guid);
        return LinkObj::CompleteCreation(placeholder, load);
    });
    return placeholder;
}

// -- References

MgErr KQToGUIDLinkObjLinkRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)FindOrCreateGuidLinkObj(&err, Identity(), m_guid, load);  // this binds the reference
    return err;
}

MgErr KQToGUIDLinkObjLinkRef::RefeeChanged()
{
    // The base method isn't called, so an unexpected change is reported and has no other effect
    // here.
    DBG_REPORT(kDWarnInternal, "Refee should never change in KQToGUIDLinkObjLinkRef for ident " << Identity());
    return kNoErr;
}

MgErr KQToInstantiationKQLinkRef::LoadRefeeInternal(LoadState* load)
{
    LoadStateFlagsScope scope(load);
    load->flags.Set(LoadStateFlags::kNoDialog | LoadStateFlags::kOpenHidden | LoadStateFlags::kNoSearch);
    return KQToKQLinkRef::LoadRefeeInternal(load);
}

// -- Records

namespace {

template <class Base> struct SaveInfoWithGUID final : Base {
    using Base::Base;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override
    {
        // The GUID stands behind the base's fields, so it can be read only after the base has read
        // its part without an error.
        const MgErr err = Base::UnFlatten(reader, refer);
        return err ? err : ReadGuidText(reader, &guid);
    }

    JQGuidType guid = gNullJQGuid;
};

struct KQToInstantiationKQLinkSaveInfo final : KQToInlineSigSaveInfo {
    using KQToInlineSigSaveInfo::KQToInlineSigSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    bool hasInstance = false;  // old files don't name the instance
    QualifiedName instanceName;
    PathRef instancePath;
};

MgErr KQToInstantiationKQLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    constexpr uint32_t kFirstInstance = 0x09004032, kFirstInlineFlag = 0x10006062;
    // True if the file isn't older than `first`. A file of version 0x09004032 names the instance
    // but has no inline flag; one of version 0x10006062 has both.
    const auto has = [reader](uint32_t first) { return !VersionShouldMutate(reader->GetVersion(), first); };
    const MgErr err = KQToInlineSigSaveInfo::UnFlatten(reader, refer);
    // Also false after an error in the base, so one test ends both cases: `err` is returned for
    // the failed record, and kNoErr for an old one.
    hasInstance = !err && has(kFirstInstance);
    if (!hasInstance)
        return err;
    // The error goes into the reader, so that the last line returns it together with any error of
    // the later reads.
    reader->SetError(instanceName.UnFlatten(reader));
    instancePath = ReadSavedPath(reader);
    // Overwrites the inherited flag. In files without the flag nothing is read, and the result is
    // false.
    inlineFlag = has(kFirstInlineFlag) && reader->ReadBool();
    if (inlineFlag)
        (void)ReadGuidText(reader, &inlineGuid);  // an invalid GUID stays null, which matches any object
    return reader->GetError();
}

}  // namespace

static MgErr KQToGenKQLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    SaveInfoWithGUID<TypedLinkSaveInfo> saved(KQToGUIDLinkObjLinkRef::kType);
    if (const MgErr err = saved.UnFlatten(reader, refer->Identity()))
        return err;
    // No path is passed, so the generic is identified by its name and context.
    const LinkIdentity generic = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, refer->Identity().GetContext(), nullptr);
    // A second record for the same generic makes no second reference. The first one stays with its
    // own GUID, and the GUID just read is dropped.
    const LinkRef* const found = FindLinkRefInList(refer->GetRefs(), generic, KQToGUIDLinkObjLinkRef::kType, true);
    if (!found)
        return LinkRef::CompleteCreation(new KQToGUIDLinkObjLinkRef(generic, refer, saved.guid), load, true);
    ReportRedundantLinkRef(refer, found);
    return kNoErr;
}

static MgErr KQToInstantiationKQLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    KQToInstantiationKQLinkSaveInfo saved(KQToInstantiationKQLinkRef::kType);
    const MgErr err = saved.UnFlatten(reader, refer->Identity());
    // A record without an instance isn't an error: it gives kNoErr and no reference, since there
    // is no name to refer to.
    if (err || !saved.hasInstance)
        return err;
    const LinkIdentity instance = LinkIdentity::LinkIdentityOrEmptyPath(saved.instanceName, refer->Identity().GetContext(), &saved.instancePath);
    auto* const ref = new KQToInstantiationKQLinkRef(instance, static_cast<KQLinkObj*>(refer), saved.type, saved.info, saved.inlineFlag, saved.inlineGuid);
    return LinkRef::CompleteCreation(ref, load, false);
}

std::span<const LinkRefKind> GenericLinkRefKinds()
{
    constexpr QuadChar kInstanceToGeneric = MakeQuadChar("IVGV");
    // The second reader casts its refer to KQLinkObj, so it depends on the OnlyFor filter here.
    // The third kind makes no reference.
    static constexpr LinkRefKind kKinds[] = {
        {KQToGUIDLinkObjLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToGenKQLinkRefUnFlatten>},
        {KQToInstantiationKQLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToInstantiationKQLinkRefUnFlatten>},
        {kInstanceToGeneric, ReadAndDrop<SaveInfoWithGUID<BasicLinkSaveInfo>, kInstanceToGeneric>},
    };
    return kKinds;
}
