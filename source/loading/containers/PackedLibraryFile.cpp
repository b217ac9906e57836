#include "loading/containers/PackedLibraryFile.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "exec/systems/PlatformCodes.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "text/streams/ZUncompress.h"
#include "text/strings/StringUtils.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"
#include <algorithm>
#include <utility>

namespace {

// Reads a long string. Its length is at most that of the resource.
MgErr ReadText(int32_t refnum, int32_t id, std::string* text)
{
    UHandle data = nullptr;
    if (const MgErr err = RGet(refnum, kPackedLibraryData, id, &data))
        return err;
    const uint32_t size = DSGetHandleSize(data);
    const LStr* const stored = reinterpret_cast<const LStr*>(*data);
    if (size < kLStrHeader || uint32_t(stored->cnt) > size - kLStrHeader)
        return kCorruptErr;
    return CodeOf([&] { text->assign(reinterpret_cast<const char*>(stored->str), uint32_t(stored->cnt)); });
}

// Returns kResourceNotFoundErr also for an empty list.
MgErr ReadTypeList(PackedContainer* library, OrNull<const JQContext*> context, uint32_t version, TMTypeList* types)
{
    UHandle packed = nullptr;
    if (const MgErr err = RGet(library->Refnum(), kPackedLibraryData, kSharedTypes, &packed))
        return err;
    if (!DSGetHandleSize(packed))
        return kResourceNotFoundErr;
    AutoDSHandle<UHandle> plain;
    if (const MgErr err = ZUncompressDataChecked(packed, plain.Slot()))
        return err;
    JQDataOptions options(nullptr, context, version);
    options.renamed = library->Renamed();
    const MgErr err = DSGetHandleSize(plain) > 0 ? UnFlattenTypeListHandle(options, plain, types, nullptr, false, nullptr) : kNoErr;
    return err || types->GetNumTypes() ? err : kResourceNotFoundErr;
}

MgErr OrNothing(MgErr err) { return err == kResourceNotFoundErr ? kNoErr : err; }

}  // namespace

MgErr PackedLibraryFile::ReadTypes(OrNull<JQContext*> context, uint32_t version)
{
    const MgErr err = CodeOf([&] { return ReadTypeList(m_container.get(), context, version, &m_types); });
    m_hasTypes = !err;
    return OrNothing(err);
}

MgErr PackedLibraryFile::ReadPlatform()
{
    for (const auto& [id, code] : {std::pair(kTargetOS, &m_os), std::pair(kTargetCPU, &m_cpu)}) {
        UHandle data = nullptr;
        if (const MgErr err = OrNothing(RGet(m_container->Refnum(), kPackedLibraryData, id, &data)))
            return err;
        if (!data || DSGetHandleSize(data) < 1)
            return kCorruptErr;
        *code = int8_t(**data);
    }
    return kNoErr;
}

MgErr PackedLibraryFile::Open(const PathRef& path, OrNull<JQContext*> context, uint32_t version)
{
    if (m_container)
        return kNoErr;
    MgErr err = CodeOf([&] {
        m_container = OpenPackedLibrary(path);
        // Errors are ignored here: they concern the library, not the member.
        (void)m_container->Renamed();
    });
    if (!err)
        err = ReadTypes(context, version);
    if (!err)
        err = OrNothing(ReadText(m_container->Refnum(), kBuildSettings, &m_buildSettings));
    if (!err)
        err = OrNothing(ReadText(m_container->Refnum(), kSourceProject, &m_sourceProject));
    if (!err)
        err = ReadPlatform();
    if (err)
        m_container.reset();
    return err;
}

MgErr PackedLibraryFile::CheckTargetPlatform() const
{
    const QuadChar built = GetPlatformCodeForTarget(JQAppOSTarget(m_os), JQAppCPUTarget(m_cpu));
    return built && built == GetPlatformCodeForTarget(kOSVxWorks, kCPUPowerPC) ? kNoErr : kOtherPlatformErr;
}

MgErr JQLibpReadTypeList(const LinkIdentity& unitInPackedLibrary, TMTypeList* types)
{
    return CodeOf([&] {
        PathRef library;
        OrThrow(JQLibpDivideJQLibpPath(*unitInPackedLibrary.GetRawPath(), &library, nullptr));
        return ReadTypeList(OpenPackedLibrary(library).get(), unitInPackedLibrary.GetContext(), gJQAPIVersion, types);
    });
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
        const std::shared_ptr<PackedContainer> container = OpenPackedLibrary(library);
        const std::vector<ZipEntry>& entries = container->Entries();
        const std::vector<ExportedFile> files = ExportedFiles(library.Name(), entries);
        const auto isExported = [](const ZipEntry& entry) { return !entry.comment.empty(); };
        const int32_t count = 1 + int32_t(std::count_if(entries.begin(), entries.end(), isExported));  // includes the description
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
