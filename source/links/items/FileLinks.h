// Files that a unit's code opens by a path which was fixed when the unit was built. The unit remembers when each was last
// changed; one that is missing doesn't make it bad.
#pragma once
#include "links/items/ItemLinkRef.h"

class FilePathLinkObj final : public LinkKind<LooseLinkObj, kFilePathLinkObjType> {
public:
    explicit FilePathLinkObj(const LinkIdentity& identity);
    uint32_t ModificationTime() const { return m_modificationTime; }  // when the object was made; 0: nobody knows
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;

private:
    uint32_t m_modificationTime = 0;
};

// Finds the file where the identity says, or as units are found. Null: *err says why.
FilePathLinkObj* FindOrCreateFilePathLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load);

class KQToFileLinkRef : public LinkRefBetween<KQToXLinkRef, MakeQuadChar("KQFl"), FilePathLinkObj::kType, FilePathLinkObj> {
public:
    static constexpr uint32_t kMissingFile = 0xFFFFFFFF;

    KQToFileLinkRef(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageNameOrNone, uint32_t recordedTime)  // or kMissingFile
        : LinkRefBetween(refee, refer), m_linkageName(linkageNameOrNone), m_recordedTime(recordedTime)
    {
    }
    const std::string& GetLinkageName() const { return m_linkageName; }
    uint32_t RecordedTime() const { return m_recordedTime; }  // the file's, as the unit knows it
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

// Nobody searches for the file, nor hears that it is missing.
class KQToFileNoWarnLinkRef final : public LinkKind<KQToFileLinkRef, MakeQuadChar("KQFN")> {
public:
    using LinkKind::LinkKind;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

std::span<const LinkRefKind> FileLinkRefKinds();
