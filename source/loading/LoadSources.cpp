/*
 * Implements the sources that units are loaded from, on top of a KQRF that holds the open resource
 * files. The Open functions go through MakeSource, which creates a source, applies the ban on
 * conglomerates, opens the files and hands the source out only on success. From then on, resource
 * requests go to the file that m_files currently names, until Close ends both the files and the
 * source. The functions at the end read the library names stored in a file and build a unit's
 * whole name from them.
 */
#include "loading/LoadSources.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/FileManager.h"
#include "files/resources/RFReader.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkIdentity.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/Containers.h"
#include "loading/KQFileVersion.h"
#include "loading/KQRF.h"
#include "loading/LoadError.h"
#include "loading/TypeResources.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/variants/JQDataReader.h"
#include "units/Gexon.h"
#include "units/instances/InstanceNames.h"
#include <optional>

namespace {

// Does the work common to both kinds of source. The derived classes add how m_files is filled, and
// for a single file also its path and date. Objects must come from new, because Close deletes
// them.
class LoadInstrumentSourceImpl : public LoadInstrumentSource {
public:
    Gexon* GetKQQualifiedName(LinkIdentity* identity) override { return QualifyKQIdentityFromResFile(File(), identity); }

    MgErr CheckVersion(int32_t id, LoadErrorCode* verdict, uint32_t* version) override;
    LoadErrorCode GetJQEditorVersion(uint32_t* version) override;
    LoadErrorCode GetJQEditorVersionGivenJQAPIVersion(uint32_t apiVersion, uint32_t* version) override;
    MgErr GetObjVersionGivenSrcAPIVersion(uint32_t apiVersion, uint32_t* version) override { return *version = apiVersion, kNoErr; }
    MgErr GetObjEditorVersionGivenSrcEditorVersion(uint32_t editorVersion, uint32_t* version) override
    {
        return *version = editorVersion, kNoErr;
    }

    MgErr GetHandle(_ResourceType type, int32_t id, UHandle* newData) override { return RGet(File(), type, id, newData); }
    MgErr GetNamed(_ResourceType type, ConstPStr name, UHandle* newData, OrNull<int32_t*> refnum) override
    {
        if (refnum)
            *refnum = File();
        return RGetNamed(File(), type, name, newData);
    }
    MgErr Exists(_ResourceType type, int32_t id, Bool32* exists) override { return RExists(File(), type, id, exists); }
    MgErr GetPath(_ResourceType type, int32_t id, Path* path) override { return RGetPath(File(), type, id, path); }
    // The :: is needed: inside the class, the member of the same name hides the global function.
    bool HeapResourceExists(_ResourceType type, int32_t id) override { return ::HeapResourceExists(File(), type, id); }
    bool IsInstanceKQ(ConstPStr nameOrNone, bool inArchive) override { return IsEmbeddedKQInSource(File(), nameOrNone, inArchive); }
    bool HasExamplesResource(int32_t id) override { return ::HasExamplesResource(File(), id); }

    MgErr Close(OrNull<Gexon*> unit) override;
    void Clear() override { m_files.Clear(); }
    bool HasValidResourceFile() override { return File() != 0; }  // a refnum may be negative
    void DisallowLoadingConglomerate() override
    {
        LoadInstrumentSource::DisallowLoadingConglomerate();
        m_files.DisallowLoadingConglomerate();
    }

    int32_t GetRFForHeap() override { return File(); }
    KQRF* GetKQRFForHeap() override { return &m_files; }
    int32_t GetRFForObj() override { return GetRFForHeap(); }
    int32_t GetRFForResource(_ResourceType, int32_t) override { return File(); }
    // The reader is made on the first request and kept, so later calls return the same object. It
    // belongs to the source; callers must not delete it or use it after Close.
    RFReader* GetRFReader() override
    {
        if (!m_reader)
            m_reader.reset(new RFReader(File()));
        return m_reader.get();
    }
    MgErr GetModDate(uint32_t* date, Bool32* readOnly) override { return RGetModDate(nullptr, m_files.GetFileRF(), date, readOnly); }
    ConstPath GetSourcePath() override { return nullptr; }

protected:
    // Asked anew each time instead of being stored, because Take, Open and Clear change m_files.
    int32_t File() const { return m_files.GetRF(); }

    // For a refnum that nobody else will close: after a failed Attach it is closed here. Attach
    // gets the address of refnum and may change it, so the number to close is copied first.
    MgErr AttachOrClose(int32_t refnum)
    {
        const int32_t file = refnum;
        const MgErr err = m_files.Attach(&refnum, 0, nullptr);
        if (err)
            RCloseFile(file);
        return err;
    }

    KQRF m_files;
    std::unique_ptr<RFReader> m_reader;
};

class MemorySourceImpl final : public LoadInstrumentSourceImpl {
public:
    // Uses up the handle in every case: if the memory file can't be opened, the handle is disposed
    // of here, so the caller must have given up its own hold before the call.
    MgErr OpenHandle(UHandle handle)
    {
        int32_t refnum = 0;
        if (const MgErr err = ROpenMemFile(handle, kFMReadOnly, &refnum, nullptr, nullptr)) {
            DSDisposeHandle(handle);
            return err;
        }
        return AttachOrClose(refnum);
    }
    void Take(KQRF* files) { m_files = std::move(*files); }
};

class SingleFileSourceImpl final : public LoadInstrumentSourceImpl {
public:
    explicit SingleFileSourceImpl(const PathRef& path) : m_path(path) {}
    // Unlike AttachOrClose, this leaves the refnum open after an error, because it still belongs
    // to the caller then.
    MgErr Take(int32_t refnum) { return m_files.Attach(&refnum, 0, nullptr); }
    MgErr Open(const FilePlace& place)
    {
        // A file inside a container has no date of its own on disk, so the date found with its
        // place is kept. GetModDate then reports that date and read-only, without asking the file
        // manager.
        m_containedDate = place.container ? std::optional(place.info.modified) : std::nullopt;
        return m_files.Open(place);
    }
    ConstPath GetSourcePath() override { return &m_path; }
    MgErr GetModDate(uint32_t* date, Bool32* readOnly) override
    {
        if (!m_containedDate)
            return LoadInstrumentSourceImpl::GetModDate(date, readOnly);
        *date = *m_containedDate;
        *readOnly = 1;
        return kNoErr;
    }

private:
    PathRef m_path;
    std::optional<uint32_t> m_containedDate;  // set for a file that lies in another one
};

}  // namespace

// The return value is kNoErr even for an unusable file; callers must look at *verdict. The version
// word is judged only if it could be read.
MgErr LoadInstrumentSourceImpl::CheckVersion(int32_t id, LoadErrorCode* verdict, uint32_t* version)
{
    int32_t isCurrent = 0;
    *verdict = GetKQFileVersion(id, File(), version);
    if (!*verdict)
        *verdict = CheckVersionWord(*version, &isCurrent);
    return kNoErr;
}

LoadErrorCode LoadInstrumentSourceImpl::GetJQEditorVersion(uint32_t* version)
{
    LoadErrorCode verdict = kLoadNoError;
    uint32_t apiVersion = 0;
    return CheckVersion(0, &verdict, &apiVersion) ? kLoadFailed : GetJQEditorVersionGivenJQAPIVersion(apiVersion, version);
}

LoadErrorCode LoadInstrumentSourceImpl::GetJQEditorVersionGivenJQAPIVersion(uint32_t apiVersion, uint32_t* version)
{
    constexpr uint32_t kFirstWithEditorVersion = 0x09006094;
    // Files from before this version have no separate editor version, so the API version stands
    // for both and the resource isn't looked up.
    if (VersionShouldMutate(apiVersion, kFirstWithEditorVersion))
        return *version = apiVersion, kLoadNoError;
    if (ReadEditorVersionResource(File(), 4, version))
        return kLoadNoUnit;
    // An editor version may equal the API version or be newer. With API version 0x09008000, an
    // editor version of 0x09008000 passes, while 0x09006094 is reported and gives kLoadNoUnit,
    // although *version keeps the value read.
    if (*version >= apiVersion)
        return kLoadNoError;
    DBG_REPORT(kDWarn, "Editor version less than API version? " << DbgFmtHex(*version) << ", " << DbgFmtHex(apiVersion));
    return kLoadNoUnit;
}

// The unit must forget the source before the source is deleted. Nothing may touch a member after
// the delete, which is why the error is kept in a local variable.
MgErr LoadInstrumentSourceImpl::Close(OrNull<Gexon*> unit)
{
    const MgErr err = m_files.Close();
    if (unit)
        unit->ClearLoadSource();
    delete this;
    return err;
}

// Opens a new source, and stores it on success.
template <class Source, class Open, class... Arguments>
static MgErr MakeSource(LoadInstrumentSource** source, bool allowConglomerate, Open open, const Arguments&... arguments)
{
    return CodeOf([&]() -> MgErr {
        Source* const made = new Source(arguments...);
        // Must come before open, so that m_files knows the ban when it attaches or opens a file.
        if (!allowConglomerate)
            made->DisallowLoadingConglomerate();
        const MgErr err = open(made);
        // Close also deletes the half-made source. Its own result is dropped, because the error
        // from open is the one that explains the failure; *source stays unchanged.
        if (err)
            made->Close(nullptr);
        else
            *source = made;
        return err;
    });
}

MgErr OpenKQSourceFromHandle(LoadInstrumentSource** source, UHandle handle, HandleUse use, bool allowConglomerate)
{
    // Owns either the caller's handle or, with kCopiesHandle, the copy made below. In both cases
    // an early return frees only what belongs to this function.
    AutoDSHandle<UHandle> own(use == kTakesHandle ? handle : nullptr);
    if (use == kCopiesHandle)
        if (const MgErr err = DSCopyBlockToHandle(own.Slot(), *handle, DSGetHandleSize(handle)))
            return err;
    // Detach happens only once the source exists. If creating it fails, own still holds the handle
    // and frees it.
    return MakeSource<MemorySourceImpl>(source, allowConglomerate, [&](MemorySourceImpl* made) { return made->OpenHandle(own.Detach()); });
}

MgErr OpenKQSourceFromResFileState(LoadInstrumentSource** source, KQRF* filesGivenAway)
{
    if (!filesGivenAway)
        return kArgErr;
    // Moving the files can't be refused, so the comma expression yields kNoErr.
    return MakeSource<MemorySourceImpl>(source, true, [&](MemorySourceImpl* made) { return made->Take(filesGivenAway), kNoErr; });
}

MgErr OpenKQFileSource(LoadInstrumentSource** source, const LinkIdentity& identity, int32_t refnum, bool allowConglomerate)
{
    const PathRef path(*identity.GetRawPath());
    return MakeSource<SingleFileSourceImpl>(
        source, allowConglomerate, [refnum](SingleFileSourceImpl* made) { return made->Take(refnum); }, path);
}

// The place is captured by reference, which is enough because open runs before MakeSource returns.
MgErr OpenKQFileSource(LoadInstrumentSource** source, const LinkIdentity& identity, const FilePlace& place, bool allowConglomerate)
{
    const PathRef path(*identity.GetRawPath());
    return MakeSource<SingleFileSourceImpl>(
        source, allowConglomerate, [&place](SingleFileSourceImpl* made) { return made->Open(place); }, path);
}

MgErr OpenKQFileSourceAtPath(LoadInstrumentSource** source, const LinkIdentity& identity, bool allowConglomerate)
{
    return OpenKQFileSource(source, identity, FindPlaceToOpen(identity), allowConglomerate);
}

MgErr OpenMemResFileFromBuffer(const void* countedImage, uint32_t size, int32_t* refnum)
{
    constexpr uint32_t kHeader = 4;
    // With a size of 10, a count of 6 fits exactly and 7 gives kArgErr; with a size of 12, a count
    // of 6 leaves the last two bytes unused. A size of 4 or less makes the count 0, so the test
    // below ends before size - kHeader could wrap around.
    const uint32_t count = countedImage && size > kHeader ? ReadBE32(countedImage) : 0;
    if (count == 0 || count > size - kHeader)
        return kArgErr;
    AutoDSHandle<UHandle> image;
    const MgErr err = DSCopyBlockToHandle(image.Slot(), static_cast<const uint8_t*>(countedImage) + kHeader, count);
    return err ? err : OpenInMemory(&image, refnum);
}

QualifiedName ReadLibraryNames(int32_t resFile, OrNull<JQContext*> context)
{
    QualifiedName name;
    UHandle data = nullptr;
    if (const MgErr err = RGet(resFile, MakeQuadChar("LIBN"), 0, &data)) {
        // A file without the list, or one that isn't a resource file, simply has no libraries
        // around it. Other errors are thrown, so that they aren't mistaken for an empty list.
        OrThrow(err == kResourceNotFoundErr || err == kNotResourceFileErr ? kNoErr : err);
        return name;
    }
    MemInputBuf buffer(*data, DSGetHandleSize(data));
    JQDataOptions options(nullptr, context, kKQFileVersion, true);
    JQDataReader reader(&options, &buffer, GetNonSwappingEndianizer(), 0);
    const MgErr err = name.UnFlatten(&reader);
    // Only lack of memory is thrown here. After another error the name may be partly filled, so an
    // empty one is returned in its place.
    OrThrow(err == kMemErr ? err : kNoErr);
    return err ? QualifiedName() : name;
}

Gexon* QualifyKQIdentityFromResFile(int32_t resFile, LinkIdentity* identityInOut)
{
    QualifiedName name = ReadLibraryNames(resFile, identityInOut->GetContext());
    // The libraries come first and the file's name last: libraries A and B around file C give A,
    // B, C. The identity must have this whole name before the search, and it keeps the name even
    // if no loaded unit is found.
    OrThrow(name.InsertPart(identityInOut->FileName(), kListEnd));
    OrThrow(identityInOut->SetName(name));
    return FindKQByIdentity(*identityInOut);
}

MgErr GetKQQualifiedNameFromFile(ConstPath path, LStrHandle* text)
{
    return CodeOf([&]() -> MgErr {
        KQRF files;
        if (const MgErr err = files.Open(FindPlace(PathRef(path), nullptr)))
            return err;
        QualifiedName name = ReadLibraryNames(files.GetRF(), nullptr);
        // Room for the longest Pascal string: one length byte and 255 characters.
        uint8_t last[256];
        std::string whole;
        OrThrow(FNamePtr(path, last));
        OrThrow(name.InsertPart(StdStringFromPStr(last), kListEnd));
        OrThrow(name.ToString(whole));
        return ConvertStdStringToLStr(whole, text);
    });
}
