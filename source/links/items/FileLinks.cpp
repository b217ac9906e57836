/*
 * Binds a unit to the files that its code opens by path, and notifies the unit when a file's time
 * or place differs from what was recorded. A saved record is read into a save info and becomes a
 * reference; completing or loading the reference looks up the file object, or makes one after a
 * FileLocator has found the file. Binding goes through PatchCore, which compares path and
 * modification time with those of the reference and then records the new time. Some older kinds of
 * records are read without making a reference.
 */
#include "links/items/FileLinks.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "loading/FileLocator.h"
#include "types/core/variants/JQDataReader.h"

// -- Files

FilePathLinkObj::FilePathLinkObj(const LinkIdentity& identity) : LinkKind(identity)
{
    // A failure is reported but doesn't stop the creation, so an object can exist for a file whose
    // time couldn't be read.
    if (const MgErr err = FGetModDate(identity.GetPath(), nullptr, &m_modificationTime, nullptr))
        DBG_REPORT(kDPrintf, "FilePathLinkObj: err=" << err << "; Couldn't get mod date on file \"" << *identity.GetRawPath() << "\"");
}

LinkObj::ContainingLibraryResult FilePathLinkObj::CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                                         OrNull<const LinkIdentity**> identity)
{
    return type == kAccessLibrary ? LooseLinkObj::CheckContainingLibrary(type, library, identity) : kNoLibraryAnswer;
}

namespace {
class FilePathLinkObjLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;

private:
    MgErr CheckFile(bool) override
    {
        // Each answer other than kFileThere becomes kNotFoundErr, so the caller needs to tell just
        // two results apart.
        const FileExistence found = Component<IPaths>::Get().FExistsUseContainer(m_identity.GetPath(), m_identity.GetContext());
        return found == kFileThere ? kNoErr : kNotFoundErr;
    }
};
}  // namespace

FilePathLinkObj* FindOrCreateFilePathLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load)
{
    *err = kNoErr;
    if (LinkObj* const found = LinkObjFindByNameEx(identity, FilePathLinkObj::kType))
        return static_cast<FilePathLinkObj*>(found);
    // The locator can end at another path than the one asked for, so the new object takes its
    // identity from the locator.
    FilePathLinkObjLocator locator(identity, FilePathLinkObj::kType, load);
    *err = locator.LocateFile();
    if (*err)
        return nullptr;
    auto* const file = new FilePathLinkObj(locator.GetIdentity());
    *err = LinkObj::CompleteCreation(file, load);
    return file;
}

// -- References

MgErr KQToFileLinkRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)FindOrCreateFilePathLinkObj(&err, Identity(), load);  // this binds the reference
    return err;
}

MgErr KQToFileNoWarnLinkRef::LoadRefeeInternal(LoadState* load)
{
    LoadStateFlagsScope scope(load);
    // The flag must be set before the base method runs, because that method hands this same load
    // state to the locator.
    load->flags.Set(LoadStateFlags::kNoSearch);
    return KQToFileLinkRef::LoadRefeeInternal(load);
}

bool KQToFileLinkRef::IsAtPathOf(const LinkObj* refee) const
{
    // A reference without a valid path has no place to compare, so it counts as being at the
    // file's path. Otherwise the paths must be equal, or match as pseudo paths in the reference's
    // context.
    const ConstPath own = Identity().GetPath(), found = refee->Identity().GetPath();
    return !FIsAPath(own) || FPathEqual(own, found) || Component<IPaths>::Get().DoPseudoPathsMatch(own, found, Identity().GetContext());
}

MgErr KQToFileLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    const bool isWhereItWas = newRefee && IsAtPathOf(newRefee);  // must be read first, because binding takes the new path
    if (const MgErr err = LinkRefBetween::PatchCore(newRefee))
        return err;
    // The old time is taken out as the new one is stored, so the next binding compares with this
    // one. With 100 recorded, a file at the same path with time 100 gives kNoErr; time 120, or
    // time 100 at another path, calls RefeeChanged. After kMissingFile, a file with time 100 is a
    // change as well. Unbinding records kMissingFile and returns kNoErr.
    const uint32_t known = std::exchange(m_recordedTime, m_refee ? m_refee->ModificationTime() : kMissingFile);
    return !m_refee || (isWhereItWas && known == m_recordedTime) ? kNoErr : RefeeChanged();
}

void KQToFileLinkRef::NoteMissing()
{
    (void)RefeeChanged();
    // If nothing was bound, the time from the saved record is still here. Overwriting it makes the
    // file count as changed when it is bound later, even if its time is the one that was saved.
    m_recordedTime = kMissingFile;
}

// -- Records

namespace {

struct BaseToFileSaveInfo final : BasicLinkSaveInfo {
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override
    {
        if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
            return err;
        linkageName = ReadSavedText(reader);
        // The text before has a variable length, so the reader must be aligned before it reads the
        // time.
        reader->Align(4);
        recordedTime = reader->ReadU32();
        return reader->GetError();
    }

    std::string linkageName;
    uint32_t recordedTime = 0;
};

void PassOverPath(JQDataReader* reader)
{
    ReadSavedPath(reader);
    reader->Align(4);
}

struct FileLinkSaveInfo final : BasicLinkSaveInfo {
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity&) override
    {
        reader->ReadU32();
        PassOverPath(reader);
        return reader->GetError();
    }
};

struct OffsetFileLinkSaveInfo final : BasicLinkSaveInfo {
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity&) override
    {
        // Records up to this version lack the number: 0x08002157 starts with the path, 0x08002158
        // has four bytes before it.
        constexpr uint32_t kLastWithoutNumber = 0x08002157;
        if (reader->GetVersion() > kLastWithoutNumber)
            reader->ReadU32();
        PassOverPath(reader);
        const int32_t count = reader->ReadI32();
        // The count is compared before it is multiplied, so 4 * count can't overflow. With 10
        // bytes left, 2 offsets fit, and a count of 3 is corrupt.
        if (count > int32_t(BytesLeft(reader) / 4))
            reader->SetError(kCorruptErr);
        else if (count > 0)
            reader->Skip(4 * count);
        return reader->GetError();
    }
};

}  // namespace

template <class Ref> static MgErr KQToFileLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, OrNull<LoadState*> load)
{
    BaseToFileSaveInfo saved(Ref::kType);
    const MgErr err = saved.UnFlatten(reader, refer->Identity());
    // Tested after the record is read, so that the reader stands behind it although a lenient unit
    // gets no reference.
    if (err || IsLenientUnit(refer))
        return err;
    const LinkIdentity file = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, refer->Identity().GetContext(), &saved.path);
    // The reference may be gone after its completion, so it is held through a watcher and tested
    // before it is used again.
    const LinkRefWatcher ref(new Ref(file, refer, saved.linkageName, saved.recordedTime));
    const MgErr completionErr = LinkRef::CompleteCreation(ref.Get(), load, true);
    if (!completionErr && ref.Get() && !ref.Get()->GetRefee())
        static_cast<Ref*>(ref.Get())->NoteMissing();
    return completionErr;
}

std::span<const LinkRefKind> FileLinkRefKinds()
{
    constexpr QuadChar kUnitToPath = MakeQuadChar("KQXF"), kHeapToPath = MakeQuadChar("HOXF"), kPanelToPath = MakeQuadChar("HQFP");
    // The first two kinds become references; the other three are just read past. The table is
    // static because the returned span points into it.
    static constexpr LinkRefKind kKinds[] = {
        {KQToFileLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToFileLinkRefUnFlatten<KQToFileLinkRef>>},
        {KQToFileNoWarnLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToFileLinkRefUnFlatten<KQToFileNoWarnLinkRef>>},
        {kUnitToPath, ReadAndDrop<FileLinkSaveInfo, kUnitToPath>},
        {kHeapToPath, ReadAndDrop<OffsetFileLinkSaveInfo, kHeapToPath>},
        {kPanelToPath, ReadAndDrop<OffsetFileLinkSaveInfo, kPanelToPath>},
    };
    return kKinds;
}
