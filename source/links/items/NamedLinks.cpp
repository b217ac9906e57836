/*
 * Restores calls that a unit's code makes through a linkage name. The record gives the callee's
 * identity, its type, the linkage name and a GUID. A reference with the same callee and linkage
 * name is reused; otherwise a new one is made and completed, which loads the callee.
 */
#include "links/items/NamedLinks.h"
#include "types/core/variants/JQDataReader.h"

// An unbound reference isn't a dependency, and neither is one to a kPolyKQ.
bool KQToKQNamedLinkRef::IsDependencyForDownload() const { return Callee() && Callee()->Kind() != kPolyKQ; }

MgErr KQToKQNamedLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    const MgErr err = KQToKQLinkRef::PatchCore(newRefee);
    // The base class can report an error and still have bound the callee. It is unbound again, but
    // the first error is returned.
    if (err && GetRefee())
        (void)KQToKQLinkRef::PatchCore(nullptr);  // the code under that name doesn't fit
    return err;
}

namespace {
struct KQToKQSigSaveInfo final : TypedLinkSaveInfo {
    using TypedLinkSaveInfo::TypedLinkSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override
    {
        if (const MgErr err = TypedLinkSaveInfo::UnFlatten(reader, refer))
            return err;
        linkageName = ReadSavedText(reader);
        return ReadGuidText(reader, &guid);
    }

    std::string linkageName;
    JQGuidType guid = gNullJQGuid;
};
}  // namespace

static MgErr KQToKQNamedLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    KQToKQSigSaveInfo saved(KQToKQNamedLinkRef::kType);
    MgErr err = saved.UnFlatten(reader, refer->Identity());
    if (!err)
        err = ResolveRelativeLinkPath(&saved.path, refer->GetPath(), false);
    // The record is read before this test, so the reader stands behind it even if no reference is
    // made.
    if (err || IsLenientUnit(refer))
        return err;
    const LinkIdentity refee = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, refer->Identity().GetContext(), &saved.path);
    LinkRefWatcher ref(FindItemLinkRef<KQToKQNamedLinkRef>(refer, refee, saved.linkageName));
    if (!ref.Get()) {
        ref.Watch(new KQToKQNamedLinkRef(refee, static_cast<KQLinkObj*>(refer), saved.type, saved.info, saved.linkageName));
        if (LinkRef::CompleteCreation(ref.Get(), load, true))
            return kMemErr;
    }
    if (ref.Get())  // null if loading the refee has shown that another reference leads to it
        static_cast<KQToKQNamedLinkRef*>(ref.Get())->SetGuid(saved.guid);
    return kNoErr;
}

std::span<const LinkRefKind> NamedLinkRefKinds()
{
    static constexpr LinkRefKind kKinds[] = {{KQToKQNamedLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToKQNamedLinkRefUnFlatten>}};
    return kKinds;
}
