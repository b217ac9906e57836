#include "unitfile/LinkBlock.h"
#include "core/ByteOrder.h"
#include "files/paths/PathFunctions.h"
#include "types/core/descriptors/TDAttributes.h"
#include "unitfile/VariableRecords.h"

std::string TakeBytes(MgErr err, UHandle handle)
{
    if (err)
        throw err;
    std::string bytes(reinterpret_cast<const char*>(*handle), DSGetHandleSize(handle));
    DSDisposeHandle(handle);
    return bytes;
}

QualifiedName NameOf(const std::string& library)
{
    QualifiedName name;
    if (name.FromString(library))
        throw std::runtime_error("\"" + library + "\" is no library");
    return name;
}

// Compilers name the engine's own folders by a word such as "<kqlib>".
static bool IsInNamedFolder(const std::string& file) { return file.starts_with('<'); }

// Returns the path of a file. For members of a packed library or a statechart, the path leads
// through the file that contains them.
static PathRef PathIn(const QualifiedName& library, const std::string& file)
{
    if (IsInNamedFolder(file))
        return PathRef("/" + file, PathRef::kStringUnix);
    const std::string outer = library.GetNumParts() > 0 ? library.GetPart(0) : "";
    const bool isAround = outer.ends_with(".jqlibp") || outer.ends_with(".jqsc");
    return PathRef("/c/" + (isAround ? outer + "/" : "") + file, PathRef::kStringUnix);
}

static PathRef FileOf(const QualifiedName& name)
{
    QualifiedName library = name;
    library.RemovePart(name.GetNumParts() - 1);
    return PathIn(library, name.GetPart(name.GetNumParts() - 1));
}

static QualifiedName With(QualifiedName library, const std::string& member)
{
    Check(library.InsertPart(member, library.GetNumParts()));
    return library;
}

enum : int16_t { kBlockVersion = 1, kRecordFollows = 2, kEnd = 3 };
constexpr uint32_t kPlaceOfCount = 2 + 4 + 4;

LinkBlock::LinkBlock(TMTypeList& types, QuadChar refer, const UnitDescription& unit)
    : m_library(unit.library), m_from(PathIn(NameOf(unit.library), unit.file.empty() ? "unit" : unit.file)), m_options(ByPlaceIn(types)), m_writer(&m_options, &m_buffer, GetNonSwappingEndianizer())
{
    m_writer.WriteI16(kBlockVersion);
    m_writer.Write4Char(refer);
    m_writer.WriteI32(0);  // no name, no descriptors
    m_writer.WriteI32(0);  // the number of records; End stores it
}

JQDataWriter& LinkBlock::BeginRecord()
{
    m_count++;
    return m_writer;
}

JQDataWriter& LinkBlock::BeginRecord(QuadChar kind)
{
    BeginRecord().WriteI16(kRecordFollows);
    m_writer.Write4Char(kind);
    return m_writer;
}

JQDataWriter& LinkBlock::Begin(QuadChar kind, const QualifiedName& name, const PathRef& to, NameBegins begins)
{
    BeginRecord().WriteI16(kRecordFollows);
    WriteName(kind, name, to, begins);
    return m_writer;
}

void LinkBlock::WriteName(QuadChar kind, const QualifiedName& name, const PathRef& to, NameBegins begins)
{
    m_writer.Write4Char(kind);
    m_writer.Align(4);
    m_writer.SetError(name.Flatten(&m_writer));
    m_writer.Align(2);
    PathRef path = to;
    std::string folder;
    if (to.GetElementName(0, &folder) || !IsInNamedFolder(folder))
        m_writer.SetError(FRelPath(&m_from, &to, &path));
    m_writer.WritePath(&path);
    m_writer.WriteU32(begins);
}

void LinkBlock::WriteVariable(const UnitVariable& variable)
{
    WriteVariableOfUnit(BeginRecord(), variable);
    const TDR& type = variable.type.td;
    m_writer.WriteU32(type.IsTypedef());
    if (!type.IsTypedef())
        return;
    const QualifiedName name = type.GetTypedef().GetQualifiedName();
    WriteName(MakeQuadChar("VRTC"), name, FileOf(name), kWhole);
    m_writer.WriteTD(type);
}

JQDataWriter& LinkBlock::BeginUnit(QuadChar kind, const std::string& itsLibrary, const std::string& file, const TDR& type)
{
    const QualifiedName library = NameOf(itsLibrary);
    const std::string name = file.substr(file.rfind('/') + 1);
    if (!itsLibrary.empty() && itsLibrary == m_library)
        Begin(kind, QualifiedName(name), PathIn(library, file), kBesideUnit);
    else
        Begin(kind, With(library, name), PathIn(library, file));
    return WriteCallee(type);
}

JQDataWriter& LinkBlock::Begin(QuadChar kind, const UnitCall& call)
{
    if (!call.isInside)
        return BeginUnit(kind, call.library, call.file, call.pane);
    const std::string file = call.FileName();
    PathRef inThisOne = m_from;
    inThisOne.Append(file);
    Begin(kind, With(QualifiedName("Instance"), file), inThisOne, kInsideUnit);
    return WriteCallee(call.pane);
}

void LinkBlock::BeginLibrary(const std::string& library)
{
    const QualifiedName name = NameOf(library);
    Begin(MakeQuadChar("KQLB"), name, FileOf(name));
}

void LinkBlock::BeginClass(const std::string& cls, const std::string& method, ParentCalls parentCalls)
{
    const QualifiedName name = NameOf(cls);
    Begin(MakeQuadChar("KQPI"), With(name, (method.empty() ? '\7' : '\1') + (char(method.size()) + method)), FileOf(name));
    m_writer.Align(4);
    WriteFirstVersion();
    m_writer.WriteBool(cls == m_library);
    m_writer.WriteBool(1);  // the unit may use it
    m_writer.WriteU8(parentCalls);
    m_writer.WriteU32(0);  // no connector pane
}

JQDataWriter& LinkBlock::WriteCallee(const TDR& type)
{
    constexpr uint32_t kMayUse = 1;
    m_writer.WriteTD(type);
    m_writer.WriteU32(kMayUse);
    WriteFirstVersion();  // the record needs one even without a library
    m_writer.WriteZeros(12);
    return m_writer;
}

// Writes 1.0.0.0, which libraries have whose files name no version.
void LinkBlock::WriteFirstVersion()
{
    m_writer.WriteU16(1);
    m_writer.WriteZeros(6);
}

std::string LinkBlock::End()
{
    m_writer.WriteI16(kEnd);
    std::string bytes = TakeBytes(m_writer.GetError(), m_buffer.GetHandle(true));
    WriteBE32(&bytes[kPlaceOfCount], uint32_t(m_count));
    return bytes;
}
