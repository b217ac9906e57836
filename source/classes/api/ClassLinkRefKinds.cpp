/*
 * Rebuilds a unit's references to class APIs from saved data. ClassLinkRefKinds hands out a table
 * of readers, which are instances of UnFlattenClassRef. That function fills a save info, whose
 * cache reads its own fields from the same stream, and makes a reference of the result unless the
 * unit already has an equal one. The stored fields carry no names, so the order of the reads and
 * the version tests must match the stored form: one read too many shifts what follows.
 */
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "core/JQExcept.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"

// Data versions at which the stored form of a record changed: the last one with the old form, or the first one with the new form.
constexpr uint32_t kLastWithUnusedWord = 0x08006016;
constexpr uint32_t kLastWithShortVersion = 0x08002150;
constexpr uint32_t kLastWithoutAccess = 0x08104006;
constexpr uint32_t kFirstCallParentNodes = 0x09004021;
constexpr uint32_t kFirstRelativeNames = 0x08602031;

// Old data hold just the build number, so the other three parts keep the 0xFFFF of kNoVersion. The
// cast keeps the low 16 bits: a stored 0x00010005 gives build 5.
static LibVersion ReadVersion(JQDataReader* reader)
{
    LibVersion version = UDClassAPILinkCache::kNoVersion;
    if (reader->GetVersion() <= kLastWithShortVersion) {
        version.build = uint16_t(reader->ReadU32());
        return version;
    }
    reader->ReadNumbers(version.major, version.minor, version.fix, version.build);
    return version;
}

// Reads a type that is stored in full here, unlike the other types of the unit.
static TDR ReadFunctionType(JQDataReader* reader)
{
    const uint32_t size = reader->ReadU32();
    // This has to come before the allocation, or a damaged size could demand up to 4 GB.
    if (size > BytesLeft(reader))
        reader->SetError(kCorruptErr);
    // A size of 0 is valid and gives a null type, which the cache takes as not set yet.
    if (reader->GetError() || !size)
        return TDR();
    std::vector<uint8_t> bytes(size);
    reader->ReadBytes(bytes.data(), int32_t(size));
    // The type gets its own reader over a copy of its bytes, so the outer reader's position
    // doesn't depend on how many of them the type uses.
    MemInputBuf buffer(bytes.data(), int32_t(size));
    JQDataReader ofType(&buffer, reader->GetVersion(), reader->GetContext(), reader->GetEndianizer(), reader->GetOptions());
    ofType.GetDataOptions()->renamed = reader->GetDataOptions()->renamed;
    const TDR type = ofType.ReadTD();
    reader->SetError(ofType.GetError());
    return type;
}

void UDClassAPILinkCache::UnFlatten(JQDataReader* reader)
{
    reader->Align(4);
    version = ReadVersion(reader);
    if (reader->GetVersion() <= kLastWithUnusedWord)
        (void)reader->ReadU32();
    linkState = reader->ReadBool() ? kLinkIsInternal : kLinkIsExternal;
    // Data up to kLastWithoutAccess have no such field, so access is assumed and the short circuit
    // keeps ReadBool from consuming a byte of the next field.
    mayAccess = reader->GetVersion() <= kLastWithoutAccess || reader->ReadBool();
    callParentNodes = VersionShouldMutate(reader->GetVersion(), kFirstCallParentNodes) ? uint8_t(kNoCallParentNodes) : reader->ReadU8();
    functionType = ReadFunctionType(reader);
}

MgErr UDClassKQAPISaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    nameIsAbsolute = VersionShouldMutate(reader->GetVersion(), kFirstRelativeNames);
    if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    cache.UnFlatten(reader);
    return reader->GetError();
}

template <class Ref> static MgErr UnFlattenClassRef(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    UDClassKQAPISaveInfo info(Ref::kType);
    MgErr err = info.UnFlatten(reader, refer->Identity());
    if (!err)
        err = ResolveRelativeLinkPath(&info.path, refer->GetPath(), true);
    if (err)
        return err;
    const LinkIdentity api = LinkIdentity::LinkIdentityOrEmptyPath(info.name, refer->Identity().GetContext(), &info.path);
    // If the saved data name the same API twice, the first reference stays and the cache just read
    // is dropped. That isn't an error, so loading goes on.
    if (LinkRef* const found = FindLinkRefInList(refer->GetRefs(), api, Ref::kType, true)) {
        DBG_REPORT(kDWarn, "Merging duplicate instances of refcounted reference type " << found->GetType() << " from ("
                               << found->GetRefer()->Identity().GetDelimitedName().c_str() << ") to ("
                               << (found->GetRefee() ? found->GetRefee()->Identity().GetDelimitedName().c_str() : "") << ")");
        return kNoErr;
    }
    return LinkRef::CompleteCreation(new Ref(api, static_cast<KQLinkObj*>(refer), info.cache), load, false);
}

std::span<const LinkRefKind> ClassLinkRefKinds()
{
    // Static, because the returned span points into this array.
    static constexpr LinkRefKind kKinds[] = {
        {KQToUDClassAPILinkRef::kType, OnlyFor<kAnyKQLinkObjType, UnFlattenClassRef<KQToUDClassAPILinkRef>>},
        {DataValueRefKQToUDClassAPILinkRef::kType, OnlyFor<kAnyKQLinkObjType, UnFlattenClassRef<DataValueRefKQToUDClassAPILinkRef>>},
    };
    return kKinds;
}
