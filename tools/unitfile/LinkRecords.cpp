#include "unitfile/LinkRecords.h"
#include "core/ByteOrder.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>

// -- Records that the code doesn't use

constexpr char kGuid[] = "5CB8BAE8-306F-43BA-887E-AB6689A98468";

static void WriteGuid(JQDataWriter& writer) { writer.WriteBytes(kGuid, 36); }

static PathRef FileBeside(const std::string& name) { return PathRef("/c/" + name, PathRef::kStringUnix); }

static QuadChar KindOf(const OtherLink& link) { return ReadBE32(reinterpret_cast<const uint8_t*>(link.kind.data())); }

static JQDataWriter& BeginItem(LinkBlock& block, const OtherLink& link) { return block.Begin(KindOf(link), QualifiedName(link.target), FileBeside(link.target)); }

static JQDataWriter& BeginUnit(LinkBlock& block, const OtherLink& link) { return block.BeginUnit(KindOf(link), link.library, link.target + ".kq", link.pane); }

static void WriteUnit(LinkBlock& block, const OtherLink& link) { BeginUnit(block, link); }

static void WriteInstance(LinkBlock& block, const OtherLink& link)
{
    JQDataWriter& writer = BeginUnit(block, link);
    Check(QualifiedName(link.target + ".kq").Flatten(&writer));
    PathRef file = FileBeside(link.target + ".kq");
    writer.WritePath(&file);
    writer.WriteBool(0);  // not inlined
}

static void WriteGeneric(LinkBlock& block, const OtherLink& link)
{
    WriteGuid(block.BeginUnit(KindOf(link), "", link.target, GetVoidTD()));
}

static void WriteFile(LinkBlock& block, const OtherLink& link)
{
    constexpr uint32_t kWasMissing = 0xFFFFFFFF;
    JQDataWriter& writer = BeginItem(block, link);
    writer.WriteLStrFromNarrow("table");
    writer.Align(4);
    writer.WriteU32(kWasMissing);
}

static JQDataWriter& WritePathAlone(LinkBlock& block, const OtherLink& link)
{
    JQDataWriter& writer = block.BeginRecord(KindOf(link));
    PathRef file = FileBeside(link.target);
    writer.WriteU32(1);
    writer.WritePath(&file);
    writer.Align(4);
    return writer;
}
static void WritePath(LinkBlock& block, const OtherLink& link) { WritePathAlone(block, link); }

static void WritePathWithPlaces(LinkBlock& block, const OtherLink& link)
{
    JQDataWriter& writer = WritePathAlone(block, link);
    for (const int32_t word : {2, 516, 520})
        writer.WriteI32(word);
}

static void WriteLibraryValue(LinkBlock& block, const OtherLink& link)
{
    QualifiedName name = NameOf(link.target);
    Check(name.InsertPart("Limit", name.GetNumParts()));
    JQDataWriter& writer = block.Begin(KindOf(link), name, FileBeside(link.target));
    writer.WriteLStrFromNarrow("Limit");
    writer.WriteData(GetJqVariantTD(), nullptr, 1);
    writer.WriteBool(0);  // not defined when the unit was compiled
}

static void WriteSymbol(LinkBlock& block, const OtherLink& link)
{
    JQDataWriter& writer = BeginItem(block, link);
    writer.WriteLStrFromNarrow(link.target);
    writer.WriteLStrFromNarrow("1");
    writer.WriteBool(1);
}

static void WriteScript(LinkBlock& block, const OtherLink& link)
{
    constexpr uint32_t kNotNeeded = 2;
    JQDataWriter& writer = BeginItem(block, link);
    PathRef file = FileBeside(link.target + ".kq");
    writer.WriteU32(kNotNeeded);
    Check(QualifiedName(link.target + ".kq").Flatten(&writer));
    writer.WritePath(&file);
    writer.WriteU32(1);  // folder to look in
    writer.WritePath(&file);
    writer.Align(4);
    writer.WriteU32(0);
}

static void WriteInterface(LinkBlock& block, const OtherLink& link) { BeginItem(block, link).WriteZeros(12); }

static JQDataWriter& WriteContainerItem(LinkBlock& block, const OtherLink& link)
{
    JQDataWriter& writer = BeginItem(block, link);
    for (const std::string& text : {link.target, std::string("item"), "{" + std::string(kGuid) + "}"})
        writer.WriteLStrFromNarrow(text);
    return writer;
}
static void WriteProjectItem(LinkBlock& block, const OtherLink& link) { WriteContainerItem(block, link).WriteBool(1); }
static void WriteIOItem(LinkBlock& block, const OtherLink& link)
{
    JQDataWriter& writer = WriteContainerItem(block, link);
    writer.WriteLStrFromNarrow("Mod1/AI0");
    writer.WriteBool(1);
}

static void WriteTypeLibrary(LinkBlock& block, const OtherLink& link)
{
    JQDataWriter& writer = block.BeginUnit(KindOf(link), "", link.target, GetVoidTD());
    writer.WriteU32(0);  // no places
    writer.WriteZeros(40);
}

static void WriteGenericOfInstance(LinkBlock& block, const OtherLink& link) { WriteGuid(BeginItem(block, link)); }

struct OtherKind {
    std::string_view kind;
    void (*write)(LinkBlock&, const OtherLink&);
};
constexpr OtherKind kOtherKinds[] = {
    {"KQAV", WriteUnit}, {"KQPV", WriteUnit}, {"KQPR", WriteUnit}, {"KQIV", WriteInstance}, {"KQGV", WriteGeneric}, {"KQFl", WriteFile}, {"KQFN", WriteFile},
    {"KQXF", WritePath}, {"HOXF", WritePathWithPlaces}, {"HQFP", WritePathWithPlaces}, {"V2LD", WriteLibraryValue}, {"V2CC", WriteSymbol},
    {"KQQN", WriteScript}, {"KQZQ", WriteInterface}, {"KQHQ", WriteInterface}, {"XVPR", WriteProjectItem}, {"EiVr", WriteIOItem},
    {"AXVT", WriteTypeLibrary}, {"IVGV", WriteGenericOfInstance},
};

bool LeadsToUnit(const std::string& kind)
{
    const auto found = std::ranges::find(kOtherKinds, kind, &OtherKind::kind);
    if (found == std::end(kOtherKinds))
        throw std::runtime_error("no such kind of record: LinkRecords.h has them");
    return found->write == WriteUnit || found->write == WriteInstance;
}

bool IsOfDataSpace(const std::string& kind) { return kind == "DSSC" || kind == "DSCN"; }

TDR TypeWithRun(const TDR& pane) { return TDRCluster(TDWCluster(nullptr) << TDWInt32("run") << pane); }

// -- What the code uses

void WriteLinksOfUnit(LinkBlock& block, const UnitDescription& unit)
{
    constexpr uint32_t kCalls = 0x10000000;
    if (unit.isInside)
        block.Begin(MakeQuadChar("IVOV"), QualifiedName("owner"), FileBeside("owner"));  // the engine puts in the real owner
    for (const OtherLink& link : unit.otherLinks)
        if (link.kept < 0)
            std::ranges::find(kOtherKinds, link.kind, &OtherKind::kind)->write(block, link);
    for (const UsedGlobal& global : unit.globals)
        block.BeginUnit(MakeQuadChar("KQKQ"), global.library, global.unit + ".kq", global.pane).WriteBool(0);  // not inlined
    for (const StaticReference& reference : unit.references)
        block.BeginUnit(MakeQuadChar("BSVR"), reference.library, reference.unit + ".kq", reference.TypeOfUnit()).WriteU32(reference.calls ? kCalls : 0);
}

static void WritePlace(JQDataWriter& writer, int32_t place)
{
    writer.WriteU32(1);
    writer.WriteI32(place);
}

static void WriteFunction(LinkBlock& block, const OutsideFunction& function, int32_t place)
{
    JQDataWriter& writer = block.Begin(MakeQuadChar("DSEF"), QualifiedName(function.library), FileBeside(function.library));
    WritePlace(writer, place);
    writer.WritePStrFromNarrow(function.function, 2);
    writer.WriteU8(0);  // the library's name is whole
    writer.WriteU8(0);  // C calling convention
}

static void WriteNode(LinkBlock& block, const OtherLink& link, int32_t place)
{
    JQDataWriter& writer = block.BeginUnit(KindOf(link), "", link.target, GetVoidTD());
    WritePlace(writer, place);
    if (link.kind == "DSCN")
        writer.WriteBool(1);  // the unit was compiled for code that describes itself
}

void WriteLinksOfDataSpace(LinkBlock& block, const UnitDescription& unit, const UnitLayout& layout)
{
    for (const OtherLink& link : unit.otherLinks)
        if (link.kept >= 0)
            WriteNode(block, link, layout.Kept(uint32_t(link.kept)));
    for (uint32_t i = 0; i < unit.functions.size(); i++)
        WriteFunction(block, unit.functions[i], layout.Function(i).place);
    for (uint32_t i = 0; i < unit.references.size(); i++) {
        const StaticReference& reference = unit.references[i];
        const ReferencePlace place = layout.Reference(i);
        WritePlace(block.BeginUnit(MakeQuadChar("DSSV"), reference.library, reference.unit + ".kq", reference.TypeOfUnit()), place.dataSpace);
        if (reference.calls)
            WritePlace(block.BeginUnit(MakeQuadChar("DSCB"), reference.library, reference.unit + ".kq", reference.pane), place.call);
    }
    for (uint32_t i = 0; i < unit.globals.size(); i++) {
        JQDataWriter& writer = block.BeginUnit(MakeQuadChar("DSDS"), unit.globals[i].library, unit.globals[i].unit + ".kq", unit.globals[i].pane);
        WritePlace(writer, layout.Global(i));
        writer.WriteU32(0);  // no clones in advance
    }
}
