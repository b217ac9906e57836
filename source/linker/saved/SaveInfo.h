// What a refer knew about its refee when its file was saved: the content of one record in a block of link
// information. The reader of each kind fills one of these objects, creates the reference from it, and deletes it.
#pragma once
#include "core/JQGuid.h"
#include "core/lists/GenericList.h"
#include "linker/graph/KindNames.h"
#include "linker/graph/LinkIdentity.h"
#include "types/core/descriptors/TDR.h"

class JQDataReader;

struct LibVersion {
    uint16_t major = 1, minor = 0, fix = 0, build = 0;
    bool operator==(const LibVersion&) const = default;
};

// What a calling unit knows about a unit that it calls, besides its type.
struct KQLinkRefInfo {
    enum Access : uint32_t { kOutOfScope = 0, kMayUse = 1, kNotChecked = 2 };

    void UnFlatten(JQDataReader* reader);

    uint32_t infoVersion = kNotChecked;  // an Access
    LibVersion libVersion;               // of the library that contains the unit
    QuadChar fourCC1 = 0, fourCC2 = 0;   // fourCC1, fourCC2 and value are kept as they were saved
    int32_t value = 0;
};

// Every UnFlatten returns the reader's error, or its own. It throws a JQExcept or std::bad_alloc if memory is
// exhausted.
class BasicLinkSaveInfo {
public:
    explicit BasicLinkSaveInfo(KindCode itsKind) : kind(itsKind) {}
    virtual ~BasicLinkSaveInfo() = default;
    [[nodiscard]] virtual MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer);

    QuadChar kind;
    QualifiedName name;
    PathRef path;
    bool nameIsAbsolute = false;  // set before reading: the name doesn't depend on the refer's location
};

class TypedLinkSaveInfo : public BasicLinkSaveInfo {
public:
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    TDR type;  // type of the refee for which the refer was compiled
    KQLinkRefInfo info;

protected:
    MgErr ReadOld(JQDataReader* reader, OrNull<GenericList<int32_t>*> offsets);  // null skips the offsets
};

class StaticLinkSaveInfo : public TypedLinkSaveInfo {
public:
    using TypedLinkSaveInfo::TypedLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    uint32_t staticFlags = 0;
};

class OffsetLinkSaveInfo : public TypedLinkSaveInfo {
public:
    using TypedLinkSaveInfo::TypedLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    GenericList<int32_t> offsets;  // offsets in the refer's data space at which the refee is written
};

class DSToCINLinkSaveInfo : public OffsetLinkSaveInfo {
public:
    using OffsetLinkSaveInfo::OffsetLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    bool checkFlag = false, firstPatchFlag = false;
};

class DSToDSLinkSaveInfo : public OffsetLinkSaveInfo {
public:
    using OffsetLinkSaveInfo::OffsetLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    GenericList<int32_t> preallocOffsets;  // the offsets for clones that are created in advance
};

class KQToInlineSigSaveInfo : public TypedLinkSaveInfo {
public:
    using TypedLinkSaveInfo::TypedLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    bool inlineFlag = false;
    JQGuidType inlineGuid = gNullJQGuid;
};

class ExtFuncLinkSaveInfo : public BasicLinkSaveInfo {
public:
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;
    std::string FunctionName() const;  // name of the link object, see ExtFuncName.h

    // The inherited name is that of the library.
    GenericList<int32_t> offsets;
    std::string funcName;
    bool libWildcard = false, suffixFlag = false;

private:
    MgErr ReadOld(JQDataReader* reader, const LinkIdentity& refer);
    void LeaveExtensionOpen();
};

PathRef ReadSavedPath(JQDataReader* reader);  // returns an invalid path after an error
std::string ReadSavedText(JQDataReader* reader);  // of any length
uint32_t BytesLeft(JQDataReader* reader);         // 0 after an error

// Reads a GUID of 36 characters without braces. Returns 121 (kGuidTextErr) if the text isn't a GUID.
[[nodiscard]] MgErr ReadGuidText(JQDataReader* reader, OrNull<JQGuidType*> guid);

// Reads a count and that many offsets, and appends the offsets. If the count is larger than the remaining data
// allows, the reader's error becomes kCorruptErr.
void ReadLinkOffsets(JQDataReader* reader, GenericList<int32_t>* offsets);

// Resolves a saved path, which is relative to the refer's file. Returns kMemErr if memory is exhausted. Paths that
// can't be joined remain unchanged. With keepBareNames, so does a path with only one part, which means that the
// file's location was unknown.
[[nodiscard]] MgErr ResolveRelativeLinkPath(PathRef* pathInOut, OrNull<ConstPath> base, bool keepBareNames);
