/*
 * Reads the saved records of references into structures, from which the references are made. A
 * derived record first has its base read the common part and then reads its own fields, so the
 * order of the calls is the layout of the file. The version of the reader decides which fields
 * exist and which form they have; records of old versions go through the ReadOld functions. Read
 * errors collect in the reader and are mostly asked for at the end of a step, while failures of
 * lists and names may leave as exceptions.
 */
#include "linker/saved/SaveInfo.h"
#include "core/JQExcept.h"
#include "external/ExtFuncName.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/KindNames.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include <algorithm>
#include <memory>
#include <vector>

// Versions at which the form of records changed. Up to the first two, and before the third:
constexpr uint32_t kLastWithoutLibraryVersion = 0x08006007;  // typed records said nothing about the refee's library
constexpr uint32_t kLastWithoutRelativeNames = 0x08502024;   // names were never relative to the refer
constexpr uint32_t kFirstRelativeCount = 0x08602031;         // empty parts, not a number, said how far up a name begins

// -- Parts of records

uint32_t BytesLeft(JQDataReader* reader)
{
    // Zero after an error, so that a count read from a failed reader doesn't pass a check against
    // the remaining bytes.
    return reader->GetError() ? 0 : reader->GetBuffer()->GetSize() - reader->GetBuffer()->GetBytesRead();
}

void ReadLinkOffsets(JQDataReader* reader, GenericList<int32_t>* offsets)
{
    const uint32_t count = reader->ReadU32();
    // Each offset takes 4 bytes: with 10 left, a count of 2 passes and 3 is corrupt. This bounds
    // the loop for damaged counts, and dividing instead of multiplying avoids an overflow.
    if (count > BytesLeft(reader) / 4)
        return reader->SetError(kCorruptErr);
    for (uint32_t i = 0; i < count; i++)
        OrThrow(offsets->Insert(reader->ReadI32(), kListEnd));
}

PathRef ReadSavedPath(JQDataReader* reader)
{
    PathRef path;
    // Constructing a path from the buffer may throw, and CodeOf turns that into an error of the
    // reader. The path then stays empty.
    if (!reader->GetError())
        reader->SetError(CodeOf([&] { return path = PathRef(reader->GetBuffer(), reader->GetEndianizer()), kNoErr; }));
    if (path.IsOfType(PathRef::kNull))
        return PathRef();
    return path;
}

std::string ReadSavedText(JQDataReader* reader)
{
    std::string text;
    reader->ReadLStrAsNarrow(&text);
    return text;
}

MgErr ReadGuidText(JQDataReader* reader, OrNull<JQGuidType*> guid)
{
    // The text form of a GUID has 36 characters. The last byte isn't read and stays zero, which
    // ends the string for the parser.
    char text[37] = {};
    reader->ReadBytes(text, sizeof text - 1);
    const MgErr err = reader->GetError();
    return err ? err : ParseGUIDText(text, guid);
}

static void ReadTail(JQDataReader* reader, KQLinkRefInfo* info)
{
    info->fourCC1 = reader->Read4Char();
    info->fourCC2 = reader->Read4Char();
    info->value = reader->ReadI32();
}

void KQLinkRefInfo::UnFlatten(JQDataReader* reader)
{
    // These defaults remain for files too old to contain the two fields; newer ones overwrite them
    // below.
    infoVersion = kMayUse;
    libVersion = {};
    if (reader->GetVersion() > kLastWithoutLibraryVersion) {
        reader->ReadNumbers(infoVersion, libVersion.major, libVersion.minor, libVersion.fix, libVersion.build);
    }
    ReadTail(reader, this);
}

// -- Names

// Returns 0 if the saved name is complete. Otherwise the saved name continues the refer's, which first loses its last parts: one less than
// the result.
static uint32_t ReadRelativeCount(JQDataReader* reader, QualifiedName* name)
{
    if (reader->GetVersion() <= kLastWithoutRelativeNames)
        return 0;
    // From this version on the number is stored as it is. Older files have a flag, and the number
    // follows from the empty parts.
    if (!VersionShouldMutate(reader->GetVersion(), kFirstRelativeCount))
        return reader->ReadU32();
    if (!reader->ReadBool())
        return 0;
    uint32_t count = 1;
    // Counts and removes the leading empty parts. For "", "", "X" the result is 3 and the name
    // becomes "X", so the refer will lose two parts. The check of GetNumParts ends the loop if all
    // parts are empty.
    for (; name->GetNumParts() && name->GetPart(0).empty(); count++)
        name->RemovePart(0);
    return count;
}

static void ResolveRelativeSaveInfoName(uint32_t count, const QualifiedName& refer, QualifiedName* name)
{
    // Zero must leave here, because count - 1 would wrap around below.
    if (!count)
        return;
    QualifiedName whole = refer;
    // For a refer A, B, C and the name D, a count of 1 gives A, B, C, D and a count of 2 gives A,
    // B, D. A count beyond the refer's parts removes all of them and no more.
    for (uint32_t up = std::min(count - 1, uint32_t(refer.GetNumParts())); up > 0; up--)
        whole.RemovePart(whole.GetNumParts() - 1);
    for (int32_t i = 0; i < name->GetNumParts(); i++)
        OrThrow(whole.InsertPart(name->GetPart(i), whole.GetNumParts()));
    *name = whole;
}

MgErr ResolveRelativeLinkPath(PathRef* pathInOut, OrNull<ConstPath> base, bool keepBareNames)
{
    // Paths that aren't relative stay as they are, and so does a single name without a directory
    // if keepBareNames is set.
    if (!pathInOut->IsOfType(PathRef::kRelative) || (keepBareNames && FDepth(pathInOut) == 1))
        return kNoErr;
    PathRef whole;
    // Except for lack of memory, a failure to join the paths isn't an error: the path stays
    // relative.
    if (const MgErr err = FAddPath(base, pathInOut, &whole))
        return err == kMemErr ? err : kNoErr;
    *pathInOut = whole;
    return FIsAbsPath(pathInOut) ? kNoErr : FSetPathType(pathInOut, kAbsPathCode);
}

// -- Records

MgErr BasicLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    reader->Align(4);
    reader->SetError(name.UnFlatten(reader));
    reader->Align(2);
    path = ReadSavedPath(reader);
    const uint32_t count = ReadRelativeCount(reader, &name);
    // The count has been read in any case, because it is part of the record; nameIsAbsolute just
    // prevents its use.
    if (!reader->GetError() && !nameIsAbsolute)
        ResolveRelativeSaveInfoName(count, refer.GetName(), &name);
    return reader->GetError();
}

// Reads a descriptor of the oldest form, in 16-bit words.
static TDR ReadWordsOfOldType(JQDataReader* reader)
{
    const uint32_t words = reader->ReadU16();
    if (!words)
        return TDR();
    // Old descriptors are read by a hook that need not be installed. Without it the record can't
    // be understood.
    if (!gReadOldTDProc) {
        reader->SetError(kNotSupportedErr);
        return TDR();
    }
    // The count has 16 bits, so even a damaged one asks for no more than 131070 bytes.
    std::vector<uint8_t> bytes(2 * words);
    reader->ReadBytes(bytes.data(), bytes.size());
    if (reader->GetError())
        return TDR();
    MemInputBuf buffer(bytes.data(), bytes.size());
    // A reader of its own confines the hook to these bytes, and the outer reader stands behind the
    // descriptor however much of it the hook uses. The error has to be carried over by hand.
    JQDataReader ofWords(reader->GetDataOptions(), &buffer, reader->GetEndianizer(), reader->GetOptions());
    const TDR type = gReadOldTDProc(&ofWords);
    reader->SetError(ofWords.GetError());
    return type;
}

MgErr TypedLinkSaveInfo::ReadOld(JQDataReader* reader, OrNull<GenericList<int32_t>*> offsets)
{
    constexpr uint32_t kLastReplacedName = 0x08001FFF, kLastWithoutTail = 0x06002037;
    std::string part;
    reader->ReadPStrAsNarrow(&part, 2);
    // Up to this version the name read here replaces what the structure held; later it is appended
    // as a further part.
    if (reader->GetVersion() <= kLastReplacedName)
        name.Clear();
    reader->SetError(name.InsertPart(part, name.GetNumParts()));
    GenericList<int32_t> ignored;
    // Offsets that nobody wants must still be read, or the type after them would be read from the
    // wrong place.
    ReadLinkOffsets(reader, offsets ? offsets : &ignored);
    type = ReadWordsOfOldType(reader);
    path = ReadSavedPath(reader);
    reader->Align(2);
    info = {};
    info.infoVersion = KQLinkRefInfo::kMayUse;
    if (reader->GetVersion() > kLastWithoutTail)
        ReadTail(reader, &info);
    return reader->GetError();
}

MgErr TypedLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    if (reader->GetVersion() <= kLastOldTDVersion)
        return ReadOld(reader, nullptr);
    if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    type = reader->ReadTD();
    info.UnFlatten(reader);
    return reader->GetError();
}

MgErr StaticLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    if (const MgErr err = TypedLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    staticFlags = reader->ReadU32();
    return reader->GetError();
}

MgErr OffsetLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    // Old records have the offsets between name and type, so ReadOld must collect them. Going
    // through TypedLinkSaveInfo::UnFlatten would discard them.
    if (reader->GetVersion() <= kLastWithoutLibraryVersion)
        return ReadOld(reader, &offsets);
    if (const MgErr err = TypedLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    ReadLinkOffsets(reader, &offsets);
    return reader->GetError();
}

MgErr DSToCINLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    constexpr uint32_t kLastWithoutCheck = 0x08102021;
    const MgErr err = OffsetLinkSaveInfo::UnFlatten(reader, refer);
    // The flag is read only if the file has it; firstPatchFlag is set when it doesn't, and also
    // after an error.
    const bool hasCheck = !err && reader->GetVersion() > kLastWithoutCheck;
    checkFlag = hasCheck && reader->ReadBool();
    firstPatchFlag = !hasCheck;
    return err ? err : reader->GetError();
}

MgErr DSToDSLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    constexpr uint32_t kFirstPreallocation = 0x08604008;
    if (const MgErr err = OffsetLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    if (!VersionShouldMutate(reader->GetVersion(), kFirstPreallocation))
        ReadLinkOffsets(reader, &preallocOffsets);
    return reader->GetError();
}

// Reads a GUID whose first three numbers have their bytes in reverse order.
static MgErr ReadInlineGuid(JQDataReader* reader, JQGuidType* guid)
{
    const MgErr err = ReadGuidText(reader, guid);
    if (!err) {
        // For example, 0x12345678 becomes 0x78563412. The rest of the GUID consists of single
        // bytes and keeps its order.
        guid->data1 = __builtin_bswap32(guid->data1);
        guid->data2 = __builtin_bswap16(guid->data2);
        guid->data3 = __builtin_bswap16(guid->data3);
    }
    return err;
}

MgErr KQToInlineSigSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    constexpr uint32_t kFirstInlineFlag = 0x10004044;
    if (const MgErr err = TypedLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    // Other kinds and older files have no flag here, and reading one would take a byte of the next
    // data.
    if (kind != kCallRef || VersionShouldMutate(reader->GetVersion(), kFirstInlineFlag))
        return reader->GetError();
    inlineFlag = reader->ReadBool();
    return inlineFlag ? ReadInlineGuid(reader, &inlineGuid) : reader->GetError();
}

// -- Functions of outside libraries

std::string ExtFuncLinkSaveInfo::FunctionName() const { return MakeExtFuncName({name.GetPart(0), funcName, suffixFlag, libWildcard}); }

// Reads an old record, in which one name held all the facts. Some versions wrote the calling convention wrongly.
MgErr ExtFuncLinkSaveInfo::ReadOld(JQDataReader* reader, const LinkIdentity& refer)
{
    const uint32_t version = reader->GetVersion();
    // Read into a temporary record, because its name is the combined one and has to be taken apart
    // first.
    OffsetLinkSaveInfo old(kind);
    if (const MgErr err = old.UnFlatten(reader, refer))
        return err;
    ExtFuncName parts;
    // If the name can't be parsed, the function and library stay unset, but the offsets and the
    // path are still taken over and the result is kNoErr.
    if (ParseExtFuncName(old.name.GetPart(0), &parts)) {
        name = QualifiedName(parts.library);
        funcName = parts.function;
        libWildcard = parts.hasWildcards;
        // Both ends of the excluded range still use the parsed convention: 0x08002013 does,
        // 0x08002014 doesn't, and 0x08002113 does again.
        suffixFlag = parts.secondConvention && version > 0x07106002 && !(version > 0x08002013 && version < 0x08002113);
    }
    offsets = old.offsets;
    path = old.path;
    return kNoErr;
}

void ExtFuncLinkSaveInfo::LeaveExtensionOpen()
{
    // The flag is cleared in every case, even if the name has several parts and stays unchanged.
    if (!std::exchange(libWildcard, false) || name.GetNumParts() != 1)
        return;
    const std::string& library = name.GetPart(0);
    // With the flag set, "abc.dll" becomes "abc.*"; a library name without a dot stays as it is.
    if (const size_t dot = library.rfind('.'); dot != std::string::npos)
        name = QualifiedName(library.substr(0, dot) + ".*");
}

MgErr ExtFuncLinkSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    MgErr err = kNoErr;
    if (reader->GetVersion() <= kLastWithoutLibraryVersion) {
        err = ReadOld(reader, refer);
    } else if (err = BasicLinkSaveInfo::UnFlatten(reader, refer); !err) {
        ReadLinkOffsets(reader, &offsets);
        reader->ReadPStrAsNarrow(&funcName, 2);
        libWildcard = reader->ReadU8();
        suffixFlag = reader->ReadU8();
        err = reader->GetError();
    }
    // Applies to both forms of the record, since each of them can set libWildcard.
    if (!err)
        LeaveExtensionOpen();
    return err;
}
