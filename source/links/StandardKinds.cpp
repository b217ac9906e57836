/*
 * Rebuilds the references of data spaces and units from their saved records. The handlers here
 * read a record with UnFlatten, build the refee's identity in the context of the refer, and look
 * for a reference of the same kind to that refee, so that a repeated record doesn't make a second
 * one. Those for data spaces also have the offsets checked by CheckPlaces before they make a
 * reference, because some references write to their places as soon as they are constructed.
 * StandardLinkRefKinds returns the table that pairs each kind with its handler and the type of
 * refer it is for.
 */
#include "links/StandardKinds.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "links/dataspace/DataSpaceKinds.h"
#include "links/dataspace/DSToDSLinkRef.h"
#include "links/dataspace/SavedPlaces.h"
#include "links/external/DSToExtFuncLinkRef.h"
#include "links/external/NodeLinkRefs.h"
#include "types/core/variants/JQDataReader.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/instances/InstanceKQToOwnerKQRef.h"

// -- References of data spaces

// Drops the path: places in data spaces are found by the refee's name alone.
static LinkIdentity RefeeWithoutPath(const BasicLinkSaveInfo& info, const LinkObj* refer)
{
    // Records whose refees differ only in their path therefore end up in the same reference.
    return LinkIdentity::LinkIdentityOrEmptyPath(info.name, refer->Identity().GetContext(), nullptr);
}

// Makes one reference for each refee. A second record for a refee adds its offsets to the first reference. Sets `ref` to null if loading
// the refee has shown that another reference leads to it.
template <class Ref, class Prepare = void (*)(Ref*)>
static MgErr MakeOrMerge(Ref** ref, const LinkIdentity& refee, LinkObj* refer, const GenericList<int32_t>& offsets, OrNull<LoadState*> load,
                         Prepare prepare = [](Ref*) {})
{
    *ref = static_cast<Ref*>(FindLinkRefInList(refer->GetRefs(), refee, Ref::kType, false));
    if (!*ref) {
        *ref = new Ref(refee, static_cast<DSLinkObj*>(refer), offsets);
        // What `prepare` sets must be there before CompleteCreation, which may already bind the
        // reference and patch its places.
        prepare(*ref);
        // The reference can be gone when CompleteCreation returns, so the raw pointer isn't used
        // after it. The watcher tells what is left.
        const LinkRefWatcher made(*ref);
        const MgErr err = LinkRef::CompleteCreation(*ref, load, true);
        *ref = static_cast<Ref*>(made.Get());
        return err;
    }
    // The order is the same as for a new reference: `prepare` comes first, then the offsets.
    prepare(*ref);
    ReportRedundantLinkRef(refer, *ref);
    for (int32_t offset : offsets)
        (*ref)->InsertOffset(offset);
    return kNoErr;
}

// Returns kCorruptErr if the offsets can't be places of this kind, and the callers then stop
// before they make a reference. For example, offsets 64 and 68 in a record for DSToDSLinkRef fail:
// each place takes 8 bytes, so 64 to 72 and 68 to 76 overlap.
static MgErr ReadWithPlaces(OffsetLinkSaveInfo* info, JQDataReader* reader, LinkObj* refer)
{
    const MgErr err = info->UnFlatten(reader, refer->Identity());
    return err ? err : CheckPlaces(info->kind, info->name, info->offsets, refer);
}

static MgErr DSToDSLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    DSToDSLinkSaveInfo info(DSToDSLinkRef::kType);
    if (const MgErr err = ReadWithPlaces(&info, reader, refer))
        return err;
    const LinkIdentity refee = RefeeWithoutPath(info, refer);
    auto* ref = static_cast<DSToDSLinkRef*>(FindLinkRefInList(refer->GetRefs(), refee, DSToDSLinkRef::kType, false));
    const auto prepare = [&](DSToDSLinkRef* itsRef) { itsRef->SetPreallocated(info.preallocOffsets); };  // before a place gets its clone
    if (info.offsets.Count())
        return MakeOrMerge(&ref, refee, refer, info.offsets, load, prepare);
    // Without offsets there is no place to bind, so no reference is made. One that an earlier
    // record has made still gets the preallocated offsets.
    if (ref)
        prepare(ref);
    return kNoErr;
}

static MgErr DSToStaticKQLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    OffsetLinkSaveInfo info(DSToStaticKQLinkRef::kType);
    const MgErr err = ReadWithPlaces(&info, reader, refer);
    DSToStaticKQLinkRef* ref;
    // A record without offsets is valid but makes nothing, because the reference would have no
    // place to write to.
    return err || !info.offsets.Count() ? err : MakeOrMerge(&ref, RefeeWithoutPath(info, refer), refer, info.offsets, load);
}

static MgErr DSToCallByRefLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    OffsetLinkSaveInfo info(DSToCallByRefLinkRef::kType);
    if (const MgErr err = ReadWithPlaces(&info, reader, refer))
        return err;
    DSToCallByRefLinkRef* ref;
    // The path is kept here, unlike for the other units that data spaces refer to: the reference
    // copies it, and the caller asks for it with Path() to find the unit at run time.
    return MakeOrMerge(&ref, LinkIdentity::LinkIdentityOrEmptyPath(info.name, refer->Identity().GetContext(), &info.path), refer, info.offsets, load);
}

// Marks the unit as bad if the refee can't be found. The load itself succeeds.
static void MarkIfMissing(OrNull<const LinkObj*> refer, OrNull<const LinkRef*> ref)
{
    // `refer` may belong to no unit, and `ref` is null if the reference didn't outlast its
    // creation. Neither case leaves anything to mark. A unit that is already bad isn't marked
    // again.
    if (Gexon* const unit = GetKQFromLinkObj(refer); unit && ref && !ref->GetRefee() && !unit->IsBad())
        MarkKQLinkChanged(unit);
}

static MgErr DSToExtFuncLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    ExtFuncLinkSaveInfo info(DSToExtFuncLinkRef::kType);
    if (const MgErr err = info.UnFlatten(reader, refer->Identity()))
        return err;
    DSToExtFuncLinkRef* ref;
    const LinkIdentity refee = LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(info.FunctionName()), refer->Identity().GetContext(), &info.path);
    // ReadWithPlaces doesn't fit here, because the name to compare with other references is the
    // one built from FunctionName(), so the identity has to come before the check.
    if (const MgErr err = CheckPlaces(info.kind, refee.GetName(), info.offsets, refer))
        return err;
    const MgErr err = MakeOrMerge(&ref, refee, refer, info.offsets, load);
    // This also runs when `err` is set. MakeOrMerge assigns `ref` before it returns on any path,
    // so it can be read here.
    MarkIfMissing(refer, ref);
    return err;
}

static MgErr DSToScriptLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    OffsetLinkSaveInfo info(DSToScriptLinkRef::kType);
    if (const MgErr err = ReadWithPlaces(&info, reader, refer))
        return err;
    DSToScriptLinkRef* ref;
    const MgErr err = MakeOrMerge(&ref, RefeeWithoutPath(info, refer), refer, info.offsets, load);
    MarkIfMissing(refer, ref);
    return err;
}

static MgErr DSToCINLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    DSToCINLinkSaveInfo info(DSToCINLinkRef::kType);
    if (const MgErr err = ReadWithPlaces(&info, reader, refer))
        return err;
    DSToCINLinkRef* ref;
    // The flags go in through `prepare`, so a new reference has them before it is completed, and
    // one that already exists takes those of the latest record.
    const MgErr err = MakeOrMerge(&ref, RefeeWithoutPath(info, refer), refer, info.offsets, load,
                                  [&](DSToCINLinkRef* made) { made->SetFlags(info.checkFlag, info.firstPatchFlag); });
    MarkIfMissing(refer, ref);
    return err;
}

// -- References of units

static bool DoesNotLinkTypedefs()
{
    // The setting is read once, at the first call. A later change has no effect until the program
    // starts again.
    static const bool doesNot = ReadSetting("RTTarget.DoNotLinkTypedefs");
    return doesNot;
}

// Tells which kinds are read but not made: kPolyRef for a unit with kKQNoDiagram, and kControlRef
// if the setting turns off links to typedefs.
static bool IsSkipped(QuadChar kind, const KQLinkObj* refer)
{
    return (kind == kPolyRef && refer->GetKQ()->m_persistFlags1 & kKQNoDiagram) || (kind == kControlRef && DoesNotLinkTypedefs());
}

// Reads a reference. If it can't be completed, it waits for its refee.
template <QuadChar kind> static MgErr KQToKQLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    KQToInlineSigSaveInfo info(kind);
    MgErr err = info.UnFlatten(reader, refer->Identity());
    // The saved path is relative to the refer, so it must be resolved before it becomes part of
    // the refee's identity. Otherwise the search for an existing reference would compare the wrong
    // path.
    if (!err)
        err = ResolveRelativeLinkPath(&info.path, refer->GetPath(), false);
    auto* const unit = static_cast<KQLinkObj*>(refer);
    // A skipped kind returns kNoErr, and only after UnFlatten, so its record has been taken from
    // the reader like any other.
    if (err || IsSkipped(kind, unit))
        return err;
    // The name is moved out, so `info.name` can't be used below this line.
    const LinkIdentity refee = LinkIdentity::LinkIdentityOrEmptyPath(std::move(info.name), refer->Identity().GetContext(), &info.path);
    // These references have no offsets to merge, so a repeated record is only reported.
    if (LinkRef* const found = FindLinkRefInList(refer->GetRefs(), refee, kind, false))
        ReportRedundantLinkRef(refer, found);
    else
        (void)LinkRef::CompleteCreation(new KQToKQLinkRef(refee, unit, kind, info.type, info.info, info.inlineFlag, info.inlineGuid), load, false);
    return kNoErr;
}

static MgErr KQToStaticKQLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    const LinkIdentity& own = refer->Identity();
    StaticLinkSaveInfo info(KQToStaticKQLinkRef::kType);
    MgErr err = info.UnFlatten(reader, own);
    if (!err)
        err = ResolveRelativeLinkPath(&info.path, own.GetPath(), false);
    if (err)
        return err;
    LinkIdentity refee = LinkIdentity::LinkIdentityOrEmptyPath(info.name, own.GetContext(), &info.path);
    // Without this step, a unit that names itself and has been moved since it was saved would look
    // for itself at the old place. The unit's present path replaces the saved one. This has to
    // come before the search below, which goes by the refee's identity.
    if (own.CompareIgnoringPath(refee) == 0 && own.CompareLastPart(refee) != 0)  // the unit itself, under its former path
        err = refee.SetPathOrEmpty(own.GetPath());
    if (err)
        return err;
    if (LinkRef* const found = FindLinkRefInList(refer->GetRefs(), refee, info.kind, false))
        ReportRedundantLinkRef(refer, found);
    else  // if memory is short, the reference waits
        (void)LinkRef::CompleteCreation(new KQToStaticKQLinkRef(refee, static_cast<KQLinkObj*>(refer), info.type, info.info,
                                                                  KQToStaticKQLinkRef::StaticFlags(info.staticFlags)), load, false);
    return kNoErr;
}

std::span<const LinkRefKind> StandardLinkRefKinds()
{
    // The table is static because the returned span only points to it. KQToKQLinkRefUnFlatten is
    // instantiated once for each kind, since a handler gets the reader, the refer and the load
    // state, but not the kind.
    static constexpr LinkRefKind kKinds[] = {
        {DSToDSLinkRef::kType, OnlyFor<kDSLinkObjType, DSToDSLinkRefUnFlatten>},
        {DSToStaticKQLinkRef::kType, OnlyFor<kDSLinkObjType, DSToStaticKQLinkRefUnFlatten>},
        {DSToCallByRefLinkRef::kType, OnlyFor<kDSLinkObjType, DSToCallByRefLinkRefUnFlatten>},
        {DSToExtFuncLinkRef::kType, OnlyFor<kDSLinkObjType, DSToExtFuncLinkRefUnFlatten>},
        {DSToCINLinkRef::kType, OnlyFor<kDSLinkObjType, DSToCINLinkRefUnFlatten>},
        {DSToScriptLinkRef::kType, OnlyFor<kDSLinkObjType, DSToScriptLinkRefUnFlatten>},
        {kCallRef, OnlyFor<kAnyKQLinkObjType, KQToKQLinkRefUnFlatten<kCallRef>>},
        {kProgramReturnRef, OnlyFor<kAnyKQLinkObjType, KQToKQLinkRefUnFlatten<kProgramReturnRef>>},
        {kPolyRef, OnlyFor<kAnyKQLinkObjType, KQToKQLinkRefUnFlatten<kPolyRef>>},
        {kControlRef, OnlyFor<kAnyKQLinkObjType, KQToKQLinkRefUnFlatten<kControlRef>>},
        {kAdaptiveRef, OnlyFor<kAnyKQLinkObjType, KQToKQLinkRefUnFlatten<kAdaptiveRef>>},
        {KQToStaticKQLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToStaticKQLinkRefUnFlatten>},
        {InstanceKQToOwnerKQRef::kType, OnlyFor<kAnyKQLinkObjType, InstanceKQToOwnerKQRef::UnFlatten>},
    };
    return kKinds;
}
