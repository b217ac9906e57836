/*
 * Holds what references to items share: marking a unit as outdated when its item changes,
 * recognising lenient units, and reading the common parts of saved records. The record readers
 * build on each other: a derived one lets its base read the leading fields, stops on an error, and
 * then reads its own. Kinds that make no reference go through such readers too, which leaves the
 * data reader behind their records.
 */
#include "links/items/ItemLinkRef.h"
#include "types/core/variants/JQDataReader.h"

MgErr KQToXLinkRefShim::RefeeChanged()
{
    // A refer without a unit has nothing to mark. The base method runs in either case.
    if (Gexon* const unit = GetKQFromLinkObj(GetRefer()))
        MarkKQOutdated(unit);
    return KQToXLinkRef::RefeeChanged();
}

bool IsLenientUnit(const LinkObj* refer)
{
    // Refers that aren't units, and units without a Gexon, count as not lenient.
    const Gexon* const unit = refer->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(refer) : nullptr;
    return unit && unit->m_persistFlags1 & kKQNoDiagram;
}

// -- Records

static MgErr ParseBracedGuid(const std::string& text, fq::hyx::Guid* guid)
{
    // The 38 characters are 36 for the GUID and two for the braces, which substr(1, 36) cuts off.
    // After an error, *guid keeps its value.
    if (text.size() != 38 || text.front() != '{' || text.back() != '}')
        return kGuidTextErr;
    JQGuidType value;
    const MgErr err = ParseGUIDText(text.substr(1, 36).c_str(), &value);
    if (!err)
        *guid = fq::hyx::Guid(value);
    return err;
}

MgErr ReadBracedGuid(JQDataReader* reader, fq::hyx::Guid* guid)
{
    const std::string text = ReadSavedText(reader);
    // A read error is returned before the text is parsed, because it would otherwise show up as a
    // bad GUID.
    return reader->GetError() ? reader->GetError() : ParseBracedGuid(text, guid);
}

MgErr BaseToCItemSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    text = ReadSavedText(reader);
    secondText = ReadSavedText(reader);
    const std::string guidText = ReadSavedText(reader);
    // The GUID is optional: an empty text leaves the default value, but any other text must parse,
    // or the record fails.
    if (!guidText.empty())
        reader->SetError(ParseBracedGuid(guidText, &guid));
    return reader->GetError();
}

namespace {

// A record with more fields behind those of its base.
template <class Base, void (*passOverRest)(JQDataReader*)> class LongerSaveInfo final : public Base {
public:
    using Base::Base;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override
    {
        if (const MgErr err = Base::UnFlatten(reader, refer))
            return err;
        passOverRest(reader);
        return reader->GetError();
    }
};

void PassOverFlag(JQDataReader* reader) { reader->ReadBool(); }
void PassOverEIO(JQDataReader* reader)
{
    // Up to this version the record ends after the text, so reading a flag would take a byte of
    // what follows.
    constexpr uint32_t kLastWithoutFlag = 0x08006098;
    ReadSavedText(reader);
    if (reader->GetVersion() > kLastWithoutFlag)
        reader->ReadBool();
}
void PassOverAutomationData(JQDataReader* reader) { reader->Skip(40); }

using HexletProjectItemSaveInfo = LongerSaveInfo<BaseToCItemSaveInfo, PassOverFlag>;
using EIOSaveInfo = LongerSaveInfo<BaseToCItemSaveInfo, PassOverEIO>;
using AXLinkSaveInfo = LongerSaveInfo<OffsetLinkSaveInfo, PassOverAutomationData>;  // followed by the type library of the automation object

// The interface of a Hexlet or a Wiglet. The oldest versions saved it in records of other kinds.
class GILinkSaveInfo final : public BasicLinkSaveInfo {
public:
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override
    {
        // Each limit is the last version before a change. Version 0x08002140 is read as offsets
        // without numbers, 0x08002150 as offsets with 12 more bytes, 0x08002160 as a typed record
        // with them, and 0x08002190 as a basic record with them.
        constexpr uint32_t kLastAsOffsets = 0x08002157, kLastWithoutNumbers = 0x08002146, kNumbers = 12;
        const uint32_t version = reader->GetVersion();
        // The highest limit is tested first, because a version above it is above the lower one
        // too.
        const MgErr err = version > kLastTyped        ? BasicLinkSaveInfo::UnFlatten(reader, refer)
                          : version > kLastAsOffsets ? TypedLinkSaveInfo(kind).UnFlatten(reader, refer)
                                                     : OffsetLinkSaveInfo(kind).UnFlatten(reader, refer);
        if (err)
            return err;
        if (version > kLastWithoutNumbers)
            reader->Skip(kNumbers);
        return reader->GetError();
    }

private:
    static constexpr uint32_t kLastTyped = 0x08002183;
};

}  // namespace

std::span<const LinkRefKind> DroppedLinkRefKinds()
{
    constexpr QuadChar kTypeLibrary = MakeQuadChar("AXVT");
    constexpr QuadChar kHexletItem = MakeQuadChar("XVPR"), kEIO = MakeQuadChar("EiVr"), kHexlet = MakeQuadChar("KQHQ"), kWiglet = MakeQuadChar("KQZQ");
    static constexpr LinkRefKind kKinds[] = {
        {kWiglet, ReadAndDrop<GILinkSaveInfo, kWiglet>},
        {kHexlet, ReadAndDrop<GILinkSaveInfo, kHexlet>},
        {kHexletItem, ReadAndDrop<HexletProjectItemSaveInfo, kHexletItem>},
        {kEIO, ReadAndDrop<EIOSaveInfo, kEIO>},
        {kTypeLibrary, ReadAndDrop<AXLinkSaveInfo, kTypeLibrary>},
    };
    return kKinds;
}
