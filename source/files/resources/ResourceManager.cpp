/*
 * Gives out resource files as integer refnums and resources as handles, behind functions that
 * return error codes. gMap leads from a refnum to a chain, which is either one file or several
 * joined files that can only be searched. An unknown refnum leads to a null object, so a call
 * needs no check before using what it found. Calls that start from a handle hold gRsrcRights while
 * they find and use its resource. Closing takes the refnum out of the map before the object is
 * deleted. The service's Init must run first, as it creates the map and the lock.
 */
#include "files/resources/ResourceManager.h"
#include "core/lists/CookieJar.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThMutex.h"
#include "files/resources/JQResFile.h"
#include "files/resources/JQResource.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/RFReader.h"
#include "files/resources/ResFileMap.h"
#include "files/resources/ResourceRefnums.h"
#include "text/strings/StringUtils.h"

int32_t gRsrcFiles[6];

namespace {

// A chain in one word, with the lowest bit set if it is only searchable. So its jar can return it without
// taking its lock.
struct Published {
    // The word holds only the address of chain, so file must be null or the same object. A joined
    // chain at 0x00A41230 is stored as 0x00A41231; Chain masks the bit off again, and File sees it
    // and returns null. This needs even addresses that fit into 32 bits.
    static Published Of(ResChain* chain, OrNull<const ResFile*> file) { return {uint32_t(reinterpret_cast<uintptr_t>(chain)) | !file}; }
    ResChain* Chain() const { return reinterpret_cast<ResChain*>(uintptr_t(word & ~1u)); }
    ResFile* File() const { return word & 1 ? nullptr : static_cast<ResFile*>(Chain()); }
    uint32_t word;
};
CookieJar<Published> gMap;

class ResourceManager_Service : public BasicService {
public:
    ResourceManager_Service()
        : BasicService("ResourceManager", {MemoryManagerService(), PathManager_Service::Instance(), FileManagerService()}) {}

    MgErr Init() override
    {
        if (MgErr err = gMap.Create())
            return err;
        return ThMutexCreate(&gRsrcRights, "gRsrcRights");
    }

    MgErr Uninit() override
    {
        // Files that are still open are only reported; nothing here closes them or writes their
        // changes.
        if (gMap.Size() > 0)
            DBG_REPORT(kDWarnInternal, "The Resource Manager is being shut down with open files!");
        gMap.Dispose();
        ThMutexDestroy(gRsrcRights);
        gRsrcRights = nullptr;
        return kNoErr;
    }
};

enum class Source { kOurs, kGiven };  // kGiven: remains the caller's after an error

// Gives an opened file its refnum, or passes err on and leaves *refnum as it was. If no refnum can
// be made, the file is deleted again and *refnum is 0.
MgErr Publish(MgErr err, ResFile* file, int32_t* refnum, Source source = Source::kOurs)
{
    if (err)
        return err;
    *refnum = RMapResFile(file);
    if (*refnum)
        return kNoErr;
    // Without Abandon, deleting the file would also close the caller's open file or dispose of the
    // caller's handle, which must remain the caller's after an error.
    if (source == Source::kGiven)
        static_cast<JQResFile*>(file)->Store().Abandon();
    delete file;
    return kMemErr;
}

// Turns the result of a lookup into the resource's shared handle. If err is set, *handle becomes
// null, and a resource that can't supply a handle counts as out of memory.
MgErr HandleOf(MgErr err, Resource* resource, UHandle* handle)
{
    if (!handle)
        return kArgErr;
    *handle = err ? nullptr : resource->GetSharedDSHandle();
    return err ? err : *handle ? kNoErr : kMemErr;
}

// Finds the resource of a handle. All files stay locked while this object exists.
class ResourceOf {
public:
    // m_lock is declared before m_resource, so the lock is taken before the search. In a call such
    // as ResourceOf(handle)->RSize(size) the temporary lives to the end of the full expression, so
    // the lock covers RSize too.
    explicit ResourceOf(UHandle handle) : m_lock(gRsrcRights), m_resource(FindResourceOfHandle(handle)) {}
    Resource* operator->() const { return m_resource ? m_resource : GetNULLResource(); }

private:
    ThMutexHolder m_lock;
    Resource* m_resource;
};

}  // namespace

BasicService* ResourceManagerService()
{
    static ResourceManager_Service service;
    return &service;
}

// Returns 0 if no cookie could be made. A null file marks the chain as searchable only, which
// makes RGetResFile refuse it.
int32_t PublishChain(ResChain* chain, OrNull<ResFile*> file) { return int32_t(gMap.NewCookie(Published::Of(chain, file))); }
MgErr UnpublishChain(int32_t refnum) { return gMap.DisposeCookie(uint32_t(refnum)); }

ResChain* RGetResChain(int32_t refnum)
{
    Published found;
    return gMap.GetCookieInfo(uint32_t(refnum), &found) ? GetNULLResFile() : found.Chain();
}

ResFile* RGetResFile(int32_t refnum)
{
    Published found;
    // A joined chain is treated like an unknown refnum here. So functions that need a single file,
    // such as RCount or RAdd, don't work on the result of RChain, while RGet does.
    return gMap.GetCookieInfo(uint32_t(refnum), &found) || !found.File() ? GetNULLResFile() : found.File();
}

int32_t RMapResFile(ResFile* fileGivenAway) { return PublishChain(fileGivenAway, fileGivenAway); }

MgErr RCreateFile(ConstPath path, Bool32 replace, QuadChar creator, QuadChar type, int32_t permissions)
{
    return ResFileFactory::RCreateFile(path, replace, creator, type, permissions);
}

MgErr ROpenFile(ConstPath path, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
{
    ResFile* file = nullptr;
    return !refnum ? kArgErr : Publish(ResFileFactory::ROpenFile(path, mode, &file, type, creator), file, refnum);
}

MgErr ROpenFileOrApp(ConstPath pathOrOwn, ResOpenMode mode, int32_t* refnum)
{
    ResFile* file = nullptr;
    return !refnum ? kArgErr : Publish(ResFileFactory::ROpenFileOrApp(pathOrOwn, mode, &file), file, refnum);
}

MgErr ROpenFMFile(File open, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
{
    ResFile* file = nullptr;
    return !refnum ? kArgErr : Publish(ResFileFactory::ROpenFMFile(open, mode, &file, type, creator), file, refnum, Source::kGiven);
}

MgErr ROpenMemFile(UHandle dataGivenAway, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
{
    ResFile* file = nullptr;
    return !refnum ? kArgErr : Publish(ResFileFactory::ROpenMemFile(dataGivenAway, mode, &file, type, creator), file, refnum, Source::kGiven);
}

MgErr RChain(const int32_t* refnums, int32_t count, int32_t* refnum)
{
    if (!refnum)
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        std::vector<ResChain*> members;
        ResChain* chain = nullptr;
        // Refnums that aren't open files, joined chains among them, are reported and left out, and
        // the rest keep their order: of 5, 9 and 7 with 9 closed, 5 is searched before 7.
        for (int32_t i = 0; i < count; i++) {
            ResFile* file = RGetResFile(refnums[i]);
            if (file == GetNULLResFile())
                DBG_REPORT(kDWarn, "RChain called with RsrcFile that is not in map.");
            else
                members.push_back(file);
        }
        if (MgErr err = NewJQResChain(&chain, members, false))
            return err;
        *refnum = PublishChain(chain, nullptr);
        return *refnum ? kNoErr : kMemErr;
    });
}

MgErr RGetFileTypeAndCreator(ConstPath path, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
{
    std::unique_ptr<ResFileStore> file;
    ResFileMap map;
    MgErr err = OpenFileStore(path, kFMReadOnly, &file);
    if (!err)
        err = map.ReadHeader(*file);
    if (type)
        *type = err ? 0 : map.header.type;
    if (creator)
        *creator = err ? 0 : map.header.creator;
    return err;
}

// Ends the refnum before the file is closed, so that no other thread finds the file meanwhile.
static MgErr End(int32_t refnum, bool close)
{
    Published found;
    // A second close of the same refnum ends here, so the object isn't deleted twice.
    if (gMap.DisposeCookie(uint32_t(refnum), &found))
        return kNotResourceFileErr;
    MgErr err = close ? found.Chain()->RCloseFile() : kNoErr;
    // Deleted even if RCloseFile failed, because the refnum is gone and no later call could reach
    // the object.
    delete found.Chain();
    return err;
}

MgErr RCloseFile(int32_t refnum) { return End(refnum, true); }
MgErr RCloseFileForced(int32_t refnum) { return End(refnum, true); }
MgErr RDisposeFile(int32_t refnum) { return End(refnum, false); }
MgErr RUpdateFile(int32_t refnum) { return RGetResFile(refnum)->RUpdateFile(); }

MgErr RCloseFileRetry(int32_t refnum)
{
    ResAttribute attributes = kResNoAttributes;
    MgErr err = RUpdateFile(refnum);
    // Also reached for a joined chain, which RUpdateFile doesn't accept as a file. There is no
    // changed flag to clear then.
    if (err == kNotResourceFileErr)
        return RCloseFile(refnum);
    // Clearing the changed flag keeps RCloseFile from trying the failed write again, and this is
    // where the changes are given up. The other attributes are passed back as they were.
    if (err && RGetFileAttrs(refnum, &attributes) == kNoErr && (attributes & kResFileChanged))
        RSetFileAttrs(refnum, attributes & ~kResFileChanged);
    MgErr closed = RCloseFile(refnum);
    return err ? err : closed;
}

MgErr RGet(int32_t refnum, _ResourceType type, int32_t id, UHandle* handle)
{
    Resource* resource = nullptr;
    return HandleOf(RGetResChain(refnum)->RGet(type, id, &resource), resource, handle);
}

MgErr RGetNamed(int32_t refnum, _ResourceType type, ConstPStr name, UHandle* handle)
{
    Resource* resource = nullptr;
    return HandleOf(RGetResChain(refnum)->RGetNamed(type, name, &resource), resource, handle);
}

MgErr RGetInd(int32_t refnum, _ResourceType type, int32_t number, UHandle* handle)
{
    Resource* resource = nullptr;
    return HandleOf(RGetResFile(refnum)->RGetInd(type, number, &resource), resource, handle);
}

static constexpr _ResourceType kStringType = MakeQuadChar("STR ");
MgErr RGetString(int32_t refnum, int32_t id, UHandle* handle) { return RGet(refnum, kStringType, id, handle); }
MgErr RExists(int32_t refnum, _ResourceType type, int32_t id, Bool32* exists) { return RGetResChain(refnum)->RExists(type, id, exists); }

int32_t RIsLoaded(int32_t refnum, _ResourceType type, int32_t id)
{
    bool loaded = false;
    // An error gives 0 as well, so 0 doesn't prove that the resource exists.
    return RGetResChain(refnum)->RIsLoaded(type, id, &loaded) == kNoErr && loaded;
}

MgErr RGetIndStringPtr(int32_t refnum, ConstPStr* text, int32_t id, int32_t number, _ResourceType type)
{
    return RGetResChain(refnum)->RGetIndStringPtr(text, id, number, type);
}

// Used by the text and path readers, so for them a closed refnum looks like a missing resource.
// RGetIndStringPtr doesn't use it and passes its error on unchanged.
static MgErr NotOpenIsNotFound(MgErr err) { return err == kNotResourceFileErr ? kResourceNotFoundErr : err; }

MgErr RGetIndString(int32_t refnum, PStr text, int32_t id, int32_t number)
{
    return NotOpenIsNotFound(RFReader(refnum).GetIndString(text, id, number));
}

MgErr RGetStringToPStr(int32_t refnum, int32_t id, PStr text) { return NotOpenIsNotFound(RFReader(refnum).GetString(id, text)); }

MgErr RGetIndLString(int32_t refnum, LStrHandle* text, int32_t id, int32_t number, _ResourceType type)
{
    return NotOpenIsNotFound(RFReader(refnum).GetIndLString(text, id, number, type));
}

MgErr RGetPath(int32_t refnum, _ResourceType type, int32_t id, Path* path)
{
    return NotOpenIsNotFound(RFReader(refnum).GetPath(type, id, path));
}

MgErr RGetIndStringToStdString(int32_t refnum, std::string* text, int32_t id, int32_t number)
{
    // Room for one length byte and up to 255 characters, the most a Pascal string can hold.
    uint8_t buffer[256];
    if (!text)
        return kArgErr;
    MgErr err = RGetIndString(refnum, buffer, id, number);
    return err ? err : ConvertPStrToStdString(buffer, text);
}

MgErr RGetStringToStdString(int32_t refnum, std::string* text, int32_t id)
{
    uint8_t buffer[256];
    if (!text)
        return kArgErr;
    MgErr err = RGetStringToPStr(refnum, id, buffer);
    return err ? err : ConvertPStrToStdString(buffer, text);
}

MgErr RGetIndLStringToStdString(int32_t refnum, std::string* text, int32_t id, int32_t number, _ResourceType type)
{
    LStrHandle handle = nullptr;
    if (!text)
        return kArgErr;
    if (MgErr err = RGetIndLString(refnum, &handle, id, number, type))
        return err;
    text->assign(reinterpret_cast<char*>((*handle)->str), size_t((*handle)->cnt));
    // The text has been copied and the handle belongs to this function, so it has to be disposed
    // of here.
    return DSDisposeHandle(handle);
}

MgErr RCount(int32_t refnum, _ResourceType type, int32_t* count) { return RGetResFile(refnum)->RCount(type, count); }
MgErr RCountTypes(int32_t refnum, int32_t* count) { return RGetResFile(refnum)->RCountTypes(count); }
MgErr RGetIndType(int32_t refnum, _ResourceType* type, int32_t number) { return RGetResFile(refnum)->RGetIndType(type, number); }
int32_t RUniqueID(int32_t refnum, _ResourceType type) { return RGetResFile(refnum)->RUniqueID(type); }
MgErr RSetFileAttrs(int32_t refnum, ResAttribute attributes) { return RGetResFile(refnum)->RSetFileAttrs(attributes); }
MgErr RGetFileAttrs(int32_t refnum, ResAttribute* attributes) { return RGetResFile(refnum)->RGetFileAttrs(attributes); }

MgErr RGetModDate(OrNull<ConstPath> path, int32_t refnumOrNone, uint32_t* date, OrNull<Bool32*> readOnly)
{
    // A refnum other than 0 decides, even if a path is given too. 0 is free to mean none, because
    // RMapResFile returns it only when it fails.
    return refnumOrNone ? RGetResFile(refnumOrNone)->RGetModDate(PathRef(path), date, readOnly) : ResFileFactory::RGetModDate(path, date, readOnly);
}

MgErr RAdd(UHandle handleGivenAway, int32_t refnum, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone)
{
    return RGetResFile(refnum)->RAdd(handleGivenAway, type, id, nameOrNone);
}

MgErr RChanged(UHandle resourceHandle) { return ResourceOf(resourceHandle)->RChanged(); }
MgErr RSetAttrs(UHandle resourceHandle, ResAttribute attributes) { return ResourceOf(resourceHandle)->RSetAttrs(attributes); }
MgErr RGetAttrs(UHandle resourceHandle, ResAttribute* attributes) { return ResourceOf(resourceHandle)->RGetAttrs(attributes); }

MgErr RGetInfo(UHandle resourceHandle, OrNull<int32_t*> id, OrNull<_ResourceType*> type, OrNull<PStr> name)
{
    return ResourceOf(resourceHandle)->RGetInfo(id, type, name);
}

MgErr RSize(UHandle resourceHandle, int32_t* size) { return ResourceOf(resourceHandle)->RSize(size); }
MgErr RRelease(UHandle resourceHandle) { return ResourceOf(resourceHandle)->RRelease(); }

MgErr RDetach(UHandle resourceHandle)
{
    // One lock covers the search and the deletion, so no other thread that takes it can find the
    // resource in between. ResourceOf won't do here, as the object itself must be deleted once it
    // is detached.
    ThMutexHolder lock(gRsrcRights);
    JQResource* resource = FindResourceOfHandle(resourceHandle);
    MgErr err = resource ? resource->DetachResource() : kResourceNotFoundErr;
    if (!err)
        delete resource;
    return err;
}

MgErr RRemove(UHandle resourceHandle, int32_t refnum)
{
    ThMutexHolder lock(gRsrcRights);
    ResFile* file = RGetResFile(refnum);
    Resource* resource = nullptr;
    ResAttribute fileAttributes = kResNoAttributes, attributes = kResNoAttributes;
    if (MgErr err = file->GetResourceForHandle(resourceHandle, &resource))
        return err;
    // Check everything that could refuse the removal first: the caller gets the handle only if it succeeds.
    (void)file->RGetFileAttrs(&fileAttributes);
    (void)resource->RGetAttrs(&attributes);
    if (fileAttributes & kResFileReadOnly)
        return kPermissionErr;
    if (attributes & kResProtected)
        return kResourceNotFoundErr;
    // This must come before RRemove: once detached, the handle is the caller's and no longer goes
    // away with the resource.
    if (MgErr err = resource->DetachHandle())
        return err;
    return file->RRemove(resource);
}

MgErr ROpenResFileIntoList(ConstPath path, int32_t index)
{
    // Valid places are 0 to 5, so 6 already gives kArgErr. A refnum stored there before is
    // overwritten without being closed, but it stays as it is if the file can't be opened.
    if (index < 0 || index >= int32_t(std::size(gRsrcFiles)))
        return kArgErr;
    return ROpenFile(path, kFMReadOnly, &gRsrcFiles[index], nullptr, nullptr);
}
