/*
 * Keeps a table of the functions that read saved references, and uses it to turn the link block of
 * a unit into references. UnFlattenRefs reads the header and then one record after each marker;
 * the code at the start of a record selects the function, if need be after conversion from an old
 * code. The kinds must be registered before a block is read, since a record of unknown kind makes
 * the block corrupt. At the end, the marker and the number of records are checked.
 */
#include "linker/saved/LinkRefKinds.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/Temporarily.h"
#include "diagnostics/AlwaysLogged.h"
#include "types/core/variants/JQDataReader.h"
#include <algorithm>
#include <vector>

// FindLinkRefKind returns pointers into this vector, so they become invalid when kinds are
// registered or removed.
static constinit std::vector<LinkRefKind> gKinds;  // sorted by kind

// Finds the first entry that isn't less than kind. That is the entry itself if it exists, and
// otherwise the place where inserting it keeps the order; it may be the end.
static auto PlaceOf(QuadChar kind)
{
    return std::lower_bound(gKinds.begin(), gKinds.end(), kind, [](const LinkRefKind& a, QuadChar b) { return a.kind < b; });
}

void RegisterLinkRefKinds(std::span<const LinkRefKind> kinds)
{
    for (const LinkRefKind& kind : kinds) {
        // The first registration wins: a second one with the same kind would make the search
        // ambiguous.
        if (FindLinkRefKind(kind.kind))
            DBG_REPORT(kDWarn, "Ref type(" << kind.kind << ") already registered");
        else
            gKinds.insert(PlaceOf(kind.kind), kind);
    }
}

void UnregisterLinkRefKinds() { gKinds.clear(); }

void ReportRedundantLinkRef(const LinkObj* refer, const LinkRef* ref)
{
    const Temporarily quiet(&gEchoes, false);  // nothing is wrong: several lines of a unit may name the same function
    DBG_REPORT(kDWarnInternal, "Purging redundant " << ref->GetType() << " reference from " << refer->Identity() << " to " << ref->Identity());
}

const LinkRefKind* FindLinkRefKind(QuadChar kind)
{
    const auto place = PlaceOf(kind);
    // PlaceOf also gives a place for a kind that is missing, so the end and a larger neighbour
    // must both be ruled out.
    return place != gKinds.end() && place->kind == kind ? &*place : nullptr;
}

// An old code has a meaning only together with the class of the refer. For example, "JQPR" in a
// kKQLinkObjType refer becomes kProgramReturnRef, while in a kDSLinkObjType refer it has no entry
// and comes back as it was.
QuadChar MapOldLinkRefType(KindCode referType, QuadChar oldKind)
{
    struct OldType {
        QuadChar newKind, referType, oldCode;
    };
    static constexpr OldType kOldTypes[] = {
        {kDSToDSRef, kDSLinkObjType, kDSLinkObjType},
        {kExtFuncRef, kDSLinkObjType, kExtFuncLinkObjType},
        {kCodeNodeRef, kDSLinkObjType, kCodeNodeLinkObjType},
        {kScriptRef, kDSLinkObjType, kScriptLinkObjType},
        {kCallRef, kKQLinkObjType, kKQLinkObjType},
        {kProgramReturnRef, kKQLinkObjType, MakeQuadChar("JQPR")},
        {kPolyRef, kKQLinkObjType, kPolyKQLinkObjType},
        {kControlRef, kKQLinkObjType, kControlKQLinkObjType},
        {kControlRef, kControlKQLinkObjType, kControlKQLinkObjType},
        {kControlRef, kControlKQLinkObjType, MakeQuadChar("CCCC")},
    };
    for (const OldType& old : kOldTypes)
        if (old.referType == referType && old.oldCode == oldKind)
            return old.newKind;
    return oldKind;
}

static const LinkRefKind* FindReader(const LinkObj* refer, const JQDataReader& reader, QuadChar referType, QuadChar code)
{
    constexpr uint32_t kLastOldCodesVersion = 0x08502034;
    // Newer files are looked up with their code as it stands, and the old meanings are tried only
    // after that lookup has failed and been reported.
    if (reader.GetVersion() <= kLastOldCodesVersion)
        code = MapOldLinkRefType(referType, code);
    if (const LinkRefKind* const kind = FindLinkRefKind(code))
        return kind;
    DBG_REPORT(kDWarn, referType << code << refer->Identity() << DbgFmtHex(reader.GetVersion()));
    return FindLinkRefKind(MapOldLinkRefType(referType, code));
}

static MgErr UnFlattenOneLinkRef(LinkObj* refer, JQDataReader* reader, QuadChar referType, LoadState* load)
{
    const QuadChar code = reader->Read4Char();
    const LinkRefKind* const kind = FindReader(refer, *reader, referType, code);
    // The record comes from a file, and reading a damaged one may throw.
    return kind ? CodeOf([&] { return kind->unFlatten(reader, refer, load); }) : kCorruptErr;
}

// Reads the version, class and name of the refer, and descriptors that are no longer used. Returns the class.
static QuadChar ReadBlockHeader(JQDataReader* reader, const LinkObj* refer)
{
    // Large enough for the longest Pascal string, 255 characters and the length byte. The name is
    // read just to move past it.
    uint8_t name[256];
    const QuadChar referType = reader->Read4Char();
    reader->ReadPStr(name, 2);
    const int32_t descriptors = reader->ReadI16();
    if (descriptors < 0)
        reader->SetError(kCorruptErr);
    // A descriptor takes two bytes, so 3 of them skip 6. A negative count has set the error above
    // and must not move the reader backwards.
    reader->Skip(descriptors < 0 ? 0 : 2 * descriptors);
    const bool isUnit = referType == kKQLinkObjType || referType == kControlKQLinkObjType;
    if (descriptors && isUnit && reader->GetVersion() > 0x04107FFF)
        DBG_REPORT(kDWarn, "Why do we have a descriptor for \"" << refer->Identity() << "\"");
    return referType;
}

MgErr LinkObj::UnFlattenRefs(JQDataOptions* options, UHandle block, LoadState* load)
{
    constexpr int16_t kBlockVersion = 1, kRecordFollows = 2, kEnd = 3;
    MemInputBuf buffer(*block, DSGetHandleSize(block));
    JQDataReader reader(options, &buffer, GetNonSwappingEndianizer(), 0);
    if (reader.ReadI16() != kBlockVersion) {
        DBG_REPORT(kDWarn, "LinkInfo for \"" << Identity() << "\" has no public");
        return kCorruptErr;
    }
    const QuadChar referType = ReadBlockHeader(&reader, this);
    const int32_t announced = reader.ReadI32();
    int32_t count = 0;
    MgErr err = kNoErr;
    int16_t marker = reader.ReadI16();
    // A marker precedes each record and another one ends the block. With two records the markers
    // are 2, 2, 3, and count ends at 2, which must equal the announced number.
    for (; !err && marker == kRecordFollows; marker = reader.ReadI16()) {
        count++;
        err = UnFlattenOneLinkRef(this, &reader, referType, load);
    }
    if (err) {
        // After a failed record the marker and the count mean nothing, so they are compared only
        // if there was no error.
        DBG_REPORT(kDWarnInternal, "LinkObj::UnFlattenRefs: error " << err << " unflattening linkrefs for objClass='"
                                                                    << DbgFmtQuadChar(referType) << "'. kq=\"" << Identity() << "\"");
    } else if (marker != kEnd || count != announced) {
        DBG_REPORT(kDWarn, "linker info inconsistent for \"" << Identity() << "\"");
        // References created from earlier records are not taken back here; the caller gets the
        // error with those in place.
        err = kCorruptErr;
    }
    return err;
}
