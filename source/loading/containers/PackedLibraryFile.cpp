#include "loading/containers/PackedLibraryFile.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "exec/systems/PlatformCodes.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkIdentity.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "text/streams/ZUncompress.h"
#include "text/strings/StringUtils.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"
#include <algorithm>
#include <utility>

namespace {

constexpr QuadChar kData = MakeQuadChar("DATA");
enum DataResource : int32_t { kSharedTypes = 0, kBuildSettings = 1, kSourceProject = 2, kTargetOS = 3, kTargetCPU = 4 };

// Closes a resource file that was opened for one question.
class OpenedFile {
public:
    explicit OpenedFile(int32_t refnum = 0) : m_refnum(refnum) {}
    ~OpenedFile()
    {
        if (m_refnum)
            RCloseFile(m_refnum);
    }
    OpenedFile(const OpenedFile&) = delete;
    OpenedFile& operator=(const OpenedFile&) = delete;
    int32_t* Slot() { return &m_refnum; }
    int32_t Refnum() const { return m_refnum; }

private:
    int32_t m_refnum;
};

// A long string, whose length is that of the resource at most.
MgErr ReadText(int32_t refnum, int32_t id, std::string* text)
{
    UHandle data = nullptr;
    if (const MgErr err = RGet(refnum, kData, id, &data))
        return err;
    const uint32_t size = DSGetHandleSize(data);
    const LStr* const stored = reinterpret_cast<const LStr*>(*data);
    if (size < kLStrHeader || uint32_t(stored->cnt) > size - kLStrHeader)
        return kCorruptErr;
    return CodeOf([&] { text->assign(reinterpret_cast<const char*>(stored->str), uint32_t(stored->cnt)); });
}

MgErr ReadTypeList(int32_t refnum, const JQContext* context, uint32_t version, TMTypeList* types)
{
    UHandle packed = nullptr;
    if (const MgErr err = RGet(refnum, kData, kSharedTypes, &packed))
        return err;
    AutoDSHandle<UHandle> plain;
    if (const MgErr err = ZUncompressDataChecked(packed, plain.Slot()))
        return err;
    if (DSGetHandleSize(plain) == 0)
        return kNoErr;
    const JQDataOptions options(nullptr, context, version, false, false);
    return UnFlattenTypeListHandle(options, plain, types, nullptr, false, nullptr);
}

MgErr OrNothing(MgErr err) { return err == kResourceNotFoundErr ? kNoErr : err; }

}  // namespace

// -- Entries

// Members have paths through the library's file, which must not lead out of it.
static bool LeadsOut(const std::string& name) { return name.starts_with('/') || ("/" + name + "/").find("/../") != std::string::npos; }

MgErr ZipListEntries(const Zip& zip, std::vector<ZipEntry>* entries)
{
    if (!zip.IsOpen())
        return kArgErr;
    return CodeOf([&] {
        *entries = zip.Entries();
        return std::ranges::any_of(*entries, LeadsOut, &ZipEntry::name) ? kCorruptErr : kNoErr;
    });
}

MgErr ZipListEntriesInResFile(int32_t refnum, std::vector<ZipEntry>* entries)
{
    Zip zip;
    const MgErr err = zip.OpenZipResource(refnum);
    return err ? err : ZipListEntries(zip, entries);
}

void BuildQualifiedNameMap(const std::string& library, const std::vector<ZipEntry>& entries, QualifiedNameMap* names)
{
    names->clear();
    for (const ZipEntry& entry : entries)
        if (!entry.comment.empty())
            names->emplace(library + entry.comment, entry.name);
}

MgErr ReadQualifiedNameMap(Zip& zip, const std::string& library, QualifiedNameMap* names)
{
    std::vector<ZipEntry> entries;
    const MgErr err = ZipListEntries(zip, &entries);
    return err ? err : CodeOf([&] { BuildQualifiedNameMap(library, entries, names); });
}

// -- A loaded library

void PackedLibraryFile::Record::CopyTo(CFInfoRec* info) const
{
    *info = {};
    info->type = type;
    info->creator = creator;
    info->created = created;
    info->modified = modified;
}

MgErr PackedLibraryFile::ReadEntries(const std::string& name)
{
    std::vector<ZipEntry> entries;
    if (const MgErr err = ZipListEntries(m_zip, &entries))
        return err;
    return CodeOf([&] {
        BuildQualifiedNameMap(name, entries, &m_names);
        m_records.clear();
        for (const ZipEntry& entry : entries)
            m_records.emplace(entry.name, Record{entry.Type(), kArchiveCreator, entry.date, entry.date});
    });
}

MgErr PackedLibraryFile::ReadTypes(JQContext* context, uint32_t version)
{
    const MgErr err = ReadTypeList(m_refnum, context, version, &m_types);
    m_hasTypes = !err;
    return OrNothing(err);
}

MgErr PackedLibraryFile::ReadPlatform()
{
    for (const auto& [id, code] : {std::pair(kTargetOS, &m_os), std::pair(kTargetCPU, &m_cpu)}) {
        UHandle data = nullptr;
        if (RGet(m_refnum, kData, id, &data) || DSGetHandleSize(data) < 1)
            return kCorruptErr;
        *code = int8_t(**data);
    }
    return kNoErr;
}

MgErr PackedLibraryFile::Open(const PathRef& path, const std::string& name, JQContext* context, uint32_t version)
{
    if (m_refnum)
        return kNoErr;
    MgErr err = JQLibpOpenResFile(path, &m_refnum);
    if (!err)
        err = m_zip.OpenZipResource(m_refnum) ? kCorruptErr : ReadEntries(name);
    if (!err)
        err = ReadTypes(context, version);
    if (!err)
        err = OrNothing(ReadText(m_refnum, kBuildSettings, &m_buildSettings));
    if (!err)
        err = OrNothing(ReadText(m_refnum, kSourceProject, &m_sourceProject));
    if (!err)
        err = ReadPlatform();
    if (err)
        CloseFiles();
    return err;
}

void PackedLibraryFile::CloseFiles()
{
    if (m_zip.CloseZip())
        DBG_REPORT(kDWarnInternal, "JQPackedLibrary - error closing zip file!");
    if (const int32_t refnum = std::exchange(m_refnum, 0); refnum && RCloseFile(refnum))
        DBG_REPORT(kDWarnInternal, "JQPackedLibrary - error closing resource file!");
}

MgErr PackedLibraryFile::CheckTargetPlatform() const
{
    const QuadChar built = GetPlatformCodeForTarget(JQAppOSTarget(m_os), JQAppCPUTarget(m_cpu));
    return built && built == GetPlatformCodeForTarget(kOSVxWorks, kCPUPowerPC) ? kNoErr : kOtherPlatformErr;
}

const std::string& PackedLibraryFile::GetPathForName(const std::string& qualifiedName) const
{
    const auto found = m_names.find(qualifiedName);
    return found == m_names.end() ? StringUtils::kEmptyNarrowString : found->second;
}

const PackedLibraryFile::Record* PackedLibraryFile::FindFileRecord(const std::string& inside, const std::string* qualifiedName) const
{
    auto found = m_records.find(inside);
    if (found == m_records.end() && qualifiedName)
        found = m_records.find(GetPathForName(*qualifiedName));
    return found == m_records.end() ? nullptr : &found->second;
}

// -- One question to a file

MgErr JQLibpOpenResFile(const PathRef& library, int32_t* refnum)
{
    *refnum = 0;
    return ROpenFile(&library, kFMReadOnly, refnum, nullptr, nullptr);
}

MgErr JQLibpListEntries(const PathRef& library, std::vector<ZipEntry>* entries)
{
    OpenedFile file;
    const MgErr err = JQLibpOpenResFile(library, file.Slot());
    return err ? err : ZipListEntriesInResFile(file.Refnum(), entries);
}

MgErr JQLibpGetSourceProjPath(const PathRef& library, Path* out)
{
    if (!out)
        return kNoErr;
    OpenedFile file;
    std::string text;
    MgErr err = JQLibpOpenResFile(library, file.Slot());
    if (!err)
        err = ReadText(file.Refnum(), kSourceProject, &text);
    return err ? err : CodeOf([&] { return PathRef(text, PathRef::kStringDisplay).CopyToPath(out); });
}

MgErr JQLibpReadTypeList(const LinkIdentity& identity, TMTypeList* types)
{
    PathRef library;
    if (const MgErr err = JQLibpDivideJQLibpPath(*identity.GetRawPath(), &library, nullptr))
        return err;
    OpenedFile file;
    const MgErr err = JQLibpOpenResFile(library, file.Slot());
    return err ? err : ReadTypeList(file.Refnum(), identity.GetContext(), gJQAPIVersion, types);
}

// -- What a library exports

namespace {
struct ExportedFile {
    std::string name;
    PathRef path;
};

std::vector<ExportedFile> ExportedFiles(const std::string& library, const std::vector<ZipEntry>& entries)
{
    std::vector<ExportedFile> files;
    for (const ZipEntry& entry : entries)
        if (entry.name == kEmbeddedDescription)
            files.push_back({library, PathRef(PathRef::kRelative)});
        else if (!entry.comment.empty())
            files.push_back({library + entry.comment, PathRef(entry.name, PathRef::kStringPlatformIndependent)});
    return files;
}

PathArrayHandle NewPathArray(int32_t count)
{
    const PathArrayHandle array = reinterpret_cast<PathArrayHandle>(DSNewHClr(offsetof(PathArrayRec, paths) + uint32_t(count) * sizeof(Path)));
    if (array)
        (*array)->count = count;
    return array;
}
}  // namespace

MgErr JQLibpGetExportedFileList(const PathRef& library, LStrArrayHandle* names, PathArrayHandle* paths)
{
    IPaths& pathFunctions = Component<IPaths>::Get();
    (void)LStrArrayResize(names, 0);
    pathFunctions.DisposePathArray(paths);
    const MgErr err = CodeOf([&]() -> MgErr {
        std::vector<ZipEntry> entries;
        if (const MgErr listErr = JQLibpListEntries(library, &entries))
            return listErr;
        const std::vector<ExportedFile> files = ExportedFiles(library.Name(), entries);
        const auto isExported = [](const ZipEntry& entry) { return !entry.comment.empty(); };
        const int32_t count = 1 + int32_t(std::count_if(entries.begin(), entries.end(), isExported));  // with the description
        OrThrow(LStrArrayResize(names, count));
        *paths = OrThrow(NewPathArray(count));
        for (size_t i = 0; i < files.size() && i < size_t(count); i++) {
            OrThrow(ConvertStdStringToLStr(files[i].name, &(**names)->elements[i]));
            OrThrow(files[i].path.CopyToPath(&(**paths)->paths[i]));
        }
        return kNoErr;
    });
    if (err) {
        (void)LStrArrayResize(names, 0);
        pathFunctions.DisposePathArray(paths);
    }
    return err;
}
