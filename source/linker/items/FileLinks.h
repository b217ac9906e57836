// Files that a unit's code opens by a path which was fixed when the unit was built. The unit remembers when each was last
// changed; one that is missing doesn't make it bad.
#pragma once
#include "linker/items/ItemLinkRef.h"

class FilePathLinkObj final : public RealLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("XFil");

    explicit FilePathLinkObj(const LinkIdentity& identity);
    uint32_t ModificationTime() const { return m_modificationTime; }  // when the object was made; 0: nobody knows

    bool InheritsFrom(QuadChar type) const override { return type == kType || RealLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    int32_t CheckContainingLibrary(int32_t type, JQLibrary** library, const LinkIdentity** identity) override;

private:
    uint32_t m_modificationTime = 0;
};

// Finds the file where the identity says, or as units are found. Null: *err says why.
FilePathLinkObj* FindOrCreateFilePathLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load);

class KQToFileLinkRef : public KQToXLinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("KQFl");
    static constexpr uint32_t kMissingFile = 0xFFFFFFFF;

    KQToFileLinkRef(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageName, uint32_t recordedTime)
        : KQToXLinkRef(refee, refer), m_refer(refer), m_linkageName(linkageName), m_recordedTime(recordedTime)
    {
    }
    const std::string& GetLinkageName() const { return m_linkageName; }
    uint32_t RecordedTime() const { return m_recordedTime; }  // the file's, as the unit knows it
    void NoteMissing();

    bool InheritsFrom(QuadChar type) const override { return type == kType || KQToXLinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    QuadChar GetRefeeType() const override { return FilePathLinkObj::kType; }
    LinkObj* GetRefer() const override { return m_refer; }
    LinkObj* GetRefee() const override { return m_refee; }
    bool PatchStatusBad() const override { return false; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    int32_t LinkObjMatch(LinkObj* object, LoadState* load) const override;

protected:
    MgErr PatchCore(LinkObj* newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    bool IsAtPathOf(const LinkObj* refee) const;

    LinkObj* const m_refer;
    FilePathLinkObj* m_refee = nullptr;
    const std::string m_linkageName;
    uint32_t m_recordedTime;
};

// Nobody searches for the file, nor hears that it is missing.
class KQToFileNoWarnLinkRef final : public KQToFileLinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("KQFN");

    using KQToFileLinkRef::KQToFileLinkRef;
    bool InheritsFrom(QuadChar type) const override { return type == kType || KQToFileLinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};

std::span<const LinkRefKind> FileLinkRefKinds();
