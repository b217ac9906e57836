/*
 * Reads the references to variables that files store for units and data spaces, and creates them
 * in the link graph. VariableLinkRefKinds maps types of references to the functions that read
 * them. Such a function reads the saved record, works out the variable's identity and looks for an
 * existing reference, so that duplicates don't get a second one. VariableSaveInfo brings records
 * of older versions into one form.
 */
#include "variables/links/VariableRecords.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "links/dataspace/SavedPlaces.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include "units/graph/DSLinkObj.h"
#include "variables/links/DSToVariableLinkRef.h"
#include "variables/links/KQToVariableLinkRef.h"

namespace {

// A unit's reference to a variable, as files have it. The file's version decides which parts exist.
struct VariableSaveInfo final : BaseToCItemSaveInfo {
    using BaseToCItemSaveInfo::BaseToCItemSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    VariableLinkerInfo info;
    TypedefSaveInfos typedefs;

private:
    void ReadTypedefs(JQDataReader* reader, const LinkIdentity& refer);
};

}  // namespace

void VariableSaveInfo::ReadTypedefs(JQDataReader* reader, const LinkIdentity& refer)
{
    constexpr uint32_t kLeastBytes = 16;
    const uint32_t count = reader->ReadU32();
    // With at least 16 bytes for a typedef, 160 remaining bytes allow 10. A larger count sets the
    // error, and the loop doesn't start.
    if (count > BytesLeft(reader) / kLeastBytes)
        reader->SetError(kCorruptErr);
    for (uint32_t i = 0; i < count && !reader->GetError(); i++) {
        auto saved = std::make_shared<NonKQNonHeapToTypedefSaveInfo>(reader->Read4Char());
        if (!saved->UnFlatten(reader, refer))
            reader->SetError(ResolveRelativeLinkPath(&saved->path, refer.GetPath(), false));
        typedefs.push_back(std::move(saved));
    }
}

MgErr VariableSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    constexpr uint32_t kLastWithoutIds = 0x08006106, kLastWithMachineApart = 0x08502036, kLastWithoutFlags = 0x08102007, kFirstWithInfo = 0x08602022,
                       kFirstWithTypedefs = 0x10002248;
    const uint32_t version = reader->GetVersion();
    if (const MgErr err = BaseToCItemSaveInfo::UnFlatten(reader, refer))
        return err;
    if (!VersionShouldMutate(version, kFirstWithInfo)) {
        if (const MgErr err = info.UnFlatten(reader))
            return err;
    } else {
        // The text and the five flags are read and dropped only to bring the reader to what
        // follows. Version 0x08500000, for example, has both, and also gets its machine inserted
        // below.
        ReadSavedText(reader);
        for (int i = 0; i < 5 && version > kLastWithoutFlags; i++)
            reader->ReadBool();
    }
    // This has to follow info.UnFlatten, which resets all of info.
    info.persistentId = version <= kLastWithoutIds ? fq::hyx::Guid() : guid;
    // Puts the machine first, where BuildVariablePath expects it in an absolute name: with Rig in
    // secondText, Tank.jqlib, Level become Rig, Tank.jqlib, Level.
    if (version <= kLastWithMachineApart && kind == KQToAbsoluteVariableLinkRef::kType)
        reader->SetError(name.InsertPart(secondText, 0));
    if (!VersionShouldMutate(version, kFirstWithTypedefs))
        ReadTypedefs(reader, refer);
    return reader->GetError();
}

// Returns the variable's present name. A relative variable lies below the unit, which may have been renamed.
static LinkIdentity RefeeOf(const VariableSaveInfo& saved, const LinkObj* refer)
{
    QualifiedName name = saved.name;
    if (saved.info.persistentId == KQToVariableLinkRefBase::kKQRelativePersistIDGuid) {
        const int32_t parts = saved.name.GetNumParts();
        if (parts < 2)
            throw JQExcept(kFailureErr, "A relative variable has no library", __FILE__, __LINE__);
        // Only the library and the variable are taken from the saved name. If that was Old,
        // Tank.jqlib, Level and the unit is now New, the result is New, Tank.jqlib, Level.
        name = refer->Identity().GetName();
        for (const int32_t part : {parts - 2, parts - 1})
            OrThrow(name.InsertPart(saved.name.GetPart(part), name.GetNumParts()));
    }
    return LinkIdentity::LinkIdentityOrEmptyPath(name, refer->Identity().GetContext(), &saved.path);
}

template <class Ref> static MgErr KQToVariableLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    VariableSaveInfo saved(Ref::kType);
    if (const MgErr err = saved.UnFlatten(reader, refer->Identity()))
        return err;
    const LinkIdentity refee = RefeeOf(saved, refer);
    // A duplicate isn't an error: the existing reference stays, and the description and typedefs
    // just read are dropped.
    if (const Ref* const there = FindItemLinkRef<Ref>(refer, refee, saved.text)) {
        ReportRedundantLinkRef(refer, there);
        return kNoErr;
    }
    return LinkRef::CompleteCreation(new Ref(refee, refer, saved.text, saved.info, saved.typedefs), load, true);
}

template <class Ref> static MgErr DSToVariableLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    OffsetLinkSaveInfo saved(Ref::kType);
    if (const MgErr err = saved.UnFlatten(reader, refer->Identity()))
        return err;
    // The offsets come from the file, so they are checked before a new or an existing reference
    // gets them.
    if (const MgErr err = CheckPlaces(saved.kind, saved.name, saved.offsets, refer))
        return err;
    const LinkIdentity refee = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, refer->Identity().GetContext(), nullptr);
    auto* const there = static_cast<Ref*>(FindLinkRefInList(refer->GetRefs(), refee, Ref::kType, false));
    if (!there)
        return LinkRef::CompleteCreation(new Ref(refee, static_cast<DSLinkObj*>(refer), saved.offsets), load, false);
    // Unlike a unit's duplicate, this one isn't dropped whole: its offsets go to the existing
    // reference, or those places would have no link to the variable.
    ReportRedundantLinkRef(refer, there);
    for (const int32_t offset : saved.offsets)
        there->InsertOffset(offset);
    return kNoErr;
}

std::span<const LinkRefKind> VariableLinkRefKinds()
{
    // The cast to DSLinkObj in DSToVariableLinkRefUnFlatten relies on OnlyFor with kDSLinkObjType
    // here. The table is static because the returned span refers to it.
    static constexpr LinkRefKind kKinds[] = {
        {KQToAbsoluteVariableLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToVariableLinkRefUnFlatten<KQToAbsoluteVariableLinkRef>>},
        {KQToRelativeVariableLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToVariableLinkRefUnFlatten<KQToRelativeVariableLinkRef>>},
        {DSToAbsoluteVariableLinkRef::kType, OnlyFor<kDSLinkObjType, DSToVariableLinkRefUnFlatten<DSToAbsoluteVariableLinkRef>>},
        {DSToRelativeVariableLinkRef::kType, OnlyFor<kDSLinkObjType, DSToVariableLinkRefUnFlatten<DSToRelativeVariableLinkRef>>},
    };
    return kKinds;
}
