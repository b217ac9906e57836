// Files that a unit's code opens by a path which was fixed when the unit was built. The unit knows when each file was
// last changed. A missing file doesn't make the unit bad.
#pragma once
#include "links/items/ItemLinkRef.h"

class FilePathLinkObj final : public LinkKind<LooseLinkObj, kFilePathLinkObjType> {
public:
    explicit FilePathLinkObj(const LinkIdentity& identity);
    uint32_t ModificationTime() const { return m_modificationTime; }  // when the object was made; 0: unknown
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;

private:
    uint32_t m_modificationTime = 0;
};

// Looks for the file where the identity says, then in the folders that are searched for units. Returns null after an
// error, with the reason in *err.
FilePathLinkObj* FindOrCreateFilePathLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load);

class KQToFileLinkRef : public LinkRefBetween<KQToXLinkRef, MakeQuadChar("KQFl"), FilePathLinkObj::kType, FilePathLinkObj> {
public:
    static constexpr uint32_t kMissingFile = 0xFFFFFFFF;

    // `recordedTime` may be kMissingFile.
    KQToFileLinkRef(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageNameOrNone, uint32_t recordedTime)
        : LinkRefBetween(refee, refer), m_linkageName(linkageNameOrNone), m_recordedTime(recordedTime)
    {
    }
    const std::string& GetLinkageName() const { return m_linkageName; }
    uint32_t RecordedTime() const { return m_recordedTime; }  // time of the file's last change as the unit knows it
    void NoteMissing();

    bool PatchStatusBad() const override { return false; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    bool IsAtPathOf(const LinkObj* refee) const;

    const std::string m_linkageName;
    uint32_t m_recordedTime;
};

// A reference to a file that isn't searched for, and whose absence isn't reported.
class KQToFileNoWarnLinkRef final : public LinkKind<KQToFileLinkRef, MakeQuadChar("KQFN")> {
public:
    using LinkKind::LinkKind;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

std::span<const LinkRefKind> FileLinkRefKinds();
