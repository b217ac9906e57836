// Documents and their files: opening, loading, saving.
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/AutoFile.h"
#include "files/manager/ReplaceFile.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/UnixPath.h"
#include "hyx/osdep/SystemTime.h"
#include "libraries/project/ProjectBuilder.h"
#include "libraries/project/ProjectText.h"
#include "libraries/project/ProjectWriter.h"
#include "libraries/project/ProjectXml.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "types/core/variants/DataVersion.h"

// -- Reading

int32_t CProjectDataBuilder::ParseFile(const WideText& fileSystemText)
{
    // Observers hear nothing while items are built one by one. This scope ends before LoadFromURL
    // calls NotifyObservers, so they get a single kDocumentLoaded once the tree is complete.
    const QuietDocument quiet(m_document);
    std::string text;
    if (fileSystemText.empty() || !NarrowText(fileSystemText, &text))
        return kFailedResult;
    PathRef path(text, PathRef::kStringCommandLine);
    if (IsJQLibpPath(path))
        path.Append(kEmbeddedDescription);
    // A file on disk is parsed in blocks by ParseStream. An entry of a container is read whole
    // into a handle, which ParseContents takes over.
    const FilePlace place = FindPlace(path, nullptr);
    if (!place.container)
        return ParseStream(&path);
    UHandle contents = nullptr;
    return place.Read(&contents) ? kFailedResult : ParseContents(contents);
}

int32_t CProjectDataBuilder::ParseContents(UHandle contentsGivenAway)
{
    constexpr uint32_t kLargest = 64 << 20;  // a small file in a container may be of any size when unpacked
    const uint32_t size = contentsGivenAway ? DSGetHandleSize(contentsGivenAway) : 0;
    // A null handle counts as size 0 and fails like empty contents. Exactly 67108864 bytes are
    // still accepted; one byte more is refused before parsing starts.
    const int32_t result = size > 0 && size <= kLargest ? ParseBuffer(reinterpret_cast<const char*>(*contentsGivenAway), size) : kFailedResult;
    DSDisposeHandle(contentsGivenAway);
    return result;
}

int32_t CProjectDataBuilder::ParseStream(ConstPath path)
{
    AutoFile file;
    // Only a refused permission keeps a code of its own, because OpenProjectDataFromPath turns it
    // into kPermissionErr. It works out for itself whether the file is missing.
    if (const MgErr err = FMOpen(file.Slot(), path, kFMReadOnly, kFMDenyNone))
        return err == kPermissionErr ? kAccessDeniedResult : kFailedResult;
    std::vector<char> block(16384);
    bool isSound = true;
    for (bool isLast = false; isSound && !isLast;) {
        int32_t read = 0;
        const MgErr err = FMRead(file, int32_t(block.size()), &read, block.data());
        // The end of the file is no failure: the bytes that came with it are still parsed, and
        // isLast tells Parse that the text is complete. For a file of 40000 bytes, two full blocks
        // leave 7232 bytes for the third read. Another error, or a failed Parse, ends the loop.
        isLast = err == kEndOfFileErr;
        isSound = (isLast || !err) && Parse(block.data(), uint32_t(read), isLast);
    }
    return isSound ? kYesResult : kFailedResult;
}

// Turns these exceptions into result codes, so that Load reaches its DropRoot after a throw too.
template <class Parse> static int32_t ResultOf(const Parse& parse)
{
    try {
        return parse();
    } catch (const std::bad_alloc&) {
        return kNoMemoryResult;
    } catch (const JQExcept&) {  // thrown if the path can't be made
        return kFailedResult;
    }
}

template <class Parse> int32_t CProjectData::Load(const Parse& parse)
{
    const int32_t result = ResultOf([&] {
        CProjectDataBuilder builder(this);
        return parse(builder);
    });
    if (Succeeded(result)) {
        m_isLoaded = true;
        // Cleared only after parsing, so that building the items doesn't count as a change.
        // CheckVersion must therefore run after loading, or its mark on an older document would be
        // lost.
        m_isDirty = 0;
    } else {
        DropRoot();  // otherwise saving a half-read document would lose the rest of the file
    }
    return result;
}

int32_t CProjectData::LoadFromURL(const char16_t* absolutePath, int32_t unused)
{
    if (!absolutePath)
        return kNullPointerResult;
    // From here on the old tree is gone, even if the URL is refused. Only a null argument leaves
    // the document as it was.
    DropRoot();
    if (!Succeeded(SetUrl(absolutePath)))
        return kFailedResult;
    const int32_t result = Load([this](CProjectDataBuilder& builder) { return builder.ParseFile(m_fileSystemText); });
    if (Succeeded(result))
        NotifyObservers(kDocumentLoaded);
    return result;
}

// Unlike LoadFromURL, this neither sets the URL nor sends kDocumentLoaded. A caller who knows
// where the bytes come from calls SetUrl first.
int32_t CProjectData::LoadFromBuffer(const char* bytes, uint32_t size, int32_t unused)
{
    if (!bytes)
        return kNullPointerResult;
    DropRoot();
    return Load([=](CProjectDataBuilder& builder) { return builder.ParseBuffer(bytes, size); });
}

// -- Saving

int32_t CProjectData::Save(OrNull<const char16_t*> absolutePath) { return SaveForPrevious(absolutePath, gJQAPIVersion); }

// Saves the document. The version is part of the text; if saving fails, the old version is restored.
bool CProjectData::SaveTo(ConstPath path, uint32_t version)
{
    const QuietDocument quiet(this);
    WideText oldVersion;
    const bool hadVersion = Succeeded(m_root->GetAttribute(u"JQVersion", &oldVersion));
    bool isSaved = false;
    try {
        m_root->SetDocumentVersion(version);
        // The whole text exists before ReplaceFile is called, so running out of memory here
        // doesn't touch the file. After a success the root keeps the version that was written.
        const std::string text = WriteProjectXml(*this, version);
        isSaved = !ReplaceFile(path, {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    } catch (const std::bad_alloc&) {
    }
    if (!isSaved) {
        if (hadVersion)
            m_root->SetAttribute(u"JQVersion", oldVersion.c_str());
        // The cached version may be that of the failed save, so it must be determined again.
        m_isVersionKnown = false;
    }
    return isSaved;
}

int32_t CProjectData::SaveForPrevious(OrNull<const char16_t*> absolutePath, uint32_t version)
{
    ProjectLocation location(absolutePath);
    const ConstPath path = absolutePath ? location.GetPath() : m_filePath;
    std::string narrow;
    if (absolutePath && !NarrowText(absolutePath, &narrow))  // with replaced characters, the name would be another file's
        return kFailedResult;
    // A document without a URL can't be saved, even to an explicit path. The root is checked
    // before SaveTo, which uses it without a check.
    if (m_url.empty() || !path || !m_root || !SaveTo(path, version))
        return kFailedResult;
    m_isDirty = 0;
    NotifyObservers(kDocumentSaved);
    return kYesResult;
}

// -- Opening

int32_t CreateProjectData(IjqProjectData** document)
{
    if (!document)
        return kNullPointerResult;
    *document = nullptr;
    try {
        CountedPtr<CProjectData> made(new CProjectData);
        // Declared after `made`, so it is destroyed first, while the document still exists.
        const QuietDocument quiet(made);
        InterfacePtr<CProjectDataItem> root;
        if (const int32_t result = made->NewItem(kProjectElement, root.Out()); !Succeeded(result))
            return result;
        root->SetAttribute(u"Type", u"Project");
        _GUID id;
        fq::hyx::osdep::MakeGUID(&id);
        root->SetID(id);
        root->SetDocumentVersion(gJQAPIVersion);
        made->SetRoot(root.Get());
        // Gives the caller a reference of its own; the one in `made` ends with this scope.
        return made->QueryInterface(IID_IjqProjectData, reinterpret_cast<void**>(document));
    } catch (const std::bad_alloc&) {
        return kNoMemoryResult;
    }
}

static WideText UrlOf(OrNull<ConstPath> path)
{
    ProjectLocation location;
    location.SetPath(path);
    return WideText(location.GetWideText().view());
}

// Converts to the real class: all documents are made in this file.
static CProjectData* Document(IjqProjectData* document) { return static_cast<CProjectData*>(document); }

MgErr OpenProjectDataFromBuffer(IjqProjectData** document, OrNull<ConstPath> path, const char* bytes, uint32_t size)
{
    if (!Succeeded(CreateProjectData(document)))
        return kArgErr;
    const bool hasPlace = FIsAPath(path) && !FIsEmptyPath(path);
    // The URL is set before the content is parsed. Without a usable path the document simply has
    // none.
    if (hasPlace && !Succeeded((*document)->SetUrl(UrlOf(path).c_str())))
        return kArgErr;
    return Succeeded((*document)->LoadFromBuffer(bytes, size, 0)) ? Document(*document)->CheckVersion() : kCorruptErr;
}

MgErr OpenProjectDataFromPath(IjqProjectData** document, ConstPath path, bool convertURLs, int32_t unused)
{
    if (!Succeeded(CreateProjectData(document)))
        return kArgErr;
    CProjectData* const made = Document(*document);
    // Must come before loading, since the setting applies to the URLs that are read.
    made->SetAutoUrlConversion(convertURLs);
    const int32_t result = made->LoadFromURL(UrlOf(path).c_str(), 0);
    if (Succeeded(result))
        return made->CheckVersion();
    // The place is looked up only after a failure, and only for a valid, nonempty path. A missing
    // file gives kNotFoundErr whatever the result was; one that exists but can't be parsed gives
    // kCorruptErr.
    const bool isThere = FIsAPath(path) && !FIsEmptyPath(path) && FindPlace(*path, nullptr).exists;
    return !isThere ? kNotFoundErr : result == kAccessDeniedResult ? kPermissionErr : kCorruptErr;
}
