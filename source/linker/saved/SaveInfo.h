// What a refer knew about its refee when its file was saved: the body of one record in a block of link information. The
// reader of a kind fills one, makes the reference of it, and drops it.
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

// What a caller knows about a unit that it uses, beside its type.
struct KQLinkRefInfo {
    enum Access : uint32_t { kOutOfScope = 0, kMayUse = 1, kNotChecked = 2 };

    void UnFlatten(JQDataReader* reader);

    uint32_t infoVersion = kNotChecked;  // an Access
    LibVersion libVersion;               // of the library that it belongs to
    QuadChar fourCC1 = 0, fourCC2 = 0;   // these three are kept as they were saved
    int32_t value = 0;
};

// Every UnFlatten answers the reader's error, or its own. They throw JQExcept or std::bad_alloc without memory.
class BasicLinkSaveInfo {
public:
    explicit BasicLinkSaveInfo(KindCode itsKind) : kind(itsKind) {}
    virtual ~BasicLinkSaveInfo() = default;
    [[nodiscard]] virtual MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer);

    QuadChar kind;
    QualifiedName name;
    PathRef path;
    bool nameIsAbsolute = false;  // set before reading: the name is no matter of where the refer is
};

class TypedLinkSaveInfo : public BasicLinkSaveInfo {
public:
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;

    TDR type;  // of the refee, as the refer was compiled for it
    KQLinkRefInfo info;

protected:
    MgErr ReadOld(JQDataReader* reader, OrNull<GenericList<int32_t>*> offsets);  // null: they are passed over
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

    GenericList<int32_t> offsets;  // of the refer's data space, where the refee is written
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

    GenericList<int32_t> preallocOffsets;  // those whose clone is made in advance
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
    std::string FunctionName() const;  // of the link object: see ExtFuncName.h

    // name: the library
    GenericList<int32_t> offsets;
    std::string funcName;
    bool libWildcard = false, suffixFlag = false;

private:
    MgErr ReadOld(JQDataReader* reader, const LinkIdentity& refer);
    void LeaveExtensionOpen();
};

PathRef ReadSavedPath(JQDataReader* reader);  // not a path after an error
std::string ReadSavedText(JQDataReader* reader);  // of any length
uint32_t BytesLeft(JQDataReader* reader);         // 0 after an error

// The 36 characters of a GUID without braces. 121: it is none.
[[nodiscard]] MgErr ReadGuidText(JQDataReader* reader, OrNull<JQGuidType*> guid);

// Appends a count and so many offsets. More than the data can hold: kCorruptErr, as the reader's error.
void ReadLinkOffsets(JQDataReader* reader, GenericList<int32_t>* offsets);

// A saved path is relative to the file of the refer. kMemErr; what cannot be joined stays as it is. keepBareNames: a path
// of one part says that nobody knew where the file is.
[[nodiscard]] MgErr ResolveRelativeLinkPath(PathRef* pathInOut, OrNull<ConstPath> base, bool keepBareNames);
