// Chains of resource files, the objects that stand for missing files, and opening files.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/resources/JQResFile.h"
#include "files/paths/PathFunctions.h"
#include "files/manager/SystemDirs.h"
#include <utility>

FileCacheProc g_isFileAlreadyInCachePtr;

namespace {

// The class has no state, so one object can serve all callers. Outputs are left unwritten, so look
// at the error first. In a JQResChain this object ends a search by RGet, because it returns
// kNotResourceFileErr and Ask goes on only after kResourceNotFoundErr.
class NULLResFile : public ResFile {
public:
    MgErr RCloseFile() override { return kNotResourceFileErr; }
    MgErr RGet(_ResourceType, int32_t, Resource**) override { return kNotResourceFileErr; }
    MgErr RExists(_ResourceType, int32_t, int32_t*) override { return kNotResourceFileErr; }
    MgErr RGetNamed(_ResourceType, ConstPStr, Resource**) override { return kNotResourceFileErr; }
    MgErr RIsLoaded(_ResourceType, int32_t, bool*) override { return kResourceNotFoundErr; }
    MgErr RGetIndStringPtr(ConstPStr*, int32_t, int32_t, _ResourceType) override { return kNotResourceFileErr; }
    MgErr GetResourceForHandle(UHandle, Resource**) override { return kResourceNotFoundErr; }
    MgErr RUpdateFile() override { return kNotResourceFileErr; }
    MgErr RAddPtr(const void*, int32_t, _ResourceType, int32_t, OrNull<ConstPStr>) override { return kNotResourceFileErr; }
    MgErr RAdd(UHandle, _ResourceType, int32_t, OrNull<ConstPStr>) override { return kNotResourceFileErr; }
    MgErr RReplacePtr(const void*, int32_t, _ResourceType, int32_t) override { return kNotResourceFileErr; }
    MgErr RReplaceDSHandle(UHandle, _ResourceType, int32_t) override { return kNotResourceFileErr; }
    MgErr RRemove(Resource*) override { return kNotResourceFileErr; }
    MgErr RCount(_ResourceType, int32_t*) override { return kNotResourceFileErr; }
    MgErr RCountTypes(int32_t*) override { return kNotResourceFileErr; }
    MgErr RGetInd(_ResourceType, int32_t, Resource**) override { return kNotResourceFileErr; }
    MgErr RGetIndType(_ResourceType*, int32_t) override { return kNotResourceFileErr; }
    int32_t RUniqueID(_ResourceType) override { return kNotResourceFileErr; }
    MgErr RGetModDate(const PathRef&, uint32_t*, OrNull<int32_t*>) override { return kNotResourceFileErr; }
    MgErr RGetFileAttrs(ResAttribute*) override { return kNotResourceFileErr; }
    MgErr RSetFileAttrs(ResAttribute) override { return kNotResourceFileErr; }
    MgErr RPreAllocFile(int32_t) override { return kPermissionErr; }
    MgErr RGetUHandleOwnership(UHandle*) override { return kPermissionErr; }
    MgErr RGetMemFileHandle(UHandle*) override { return kPermissionErr; }
};

class NULLResource : public Resource {
public:
    MgErr RRelease() override
    {
        // A loaded resource is deleted when it is released; this one is a static object, so the
        // call only reports the mistake and returns an error.
        DBG_REPORT(kDWarnInternal, "Releasing a non-resource");
        return kResourceNotFoundErr;
    }
    MgErr RChanged() override { return kResourceNotFoundErr; }
    MgErr DetachResource() override { return kResourceNotFoundErr; }
    MgErr RSetAttrs(ResAttribute) override { return kResourceNotFoundErr; }
    MgErr RSize(int32_t*) const override { return kResourceNotFoundErr; }
    MgErr RGetInfo(OrNull<int32_t*>, OrNull<_ResourceType*>, OrNull<PStr>) const override { return kResourceNotFoundErr; }
    MgErr RGetAttrs(ResAttribute*) const override { return kResourceNotFoundErr; }
    UHandle GetSharedDSHandle() const override { return nullptr; }
    MgErr DetachHandle() override { return kResourceNotFoundErr; }
    int32_t GetSize() const override { return 0; }
    const uint8_t* GetData() const override { return nullptr; }
    bool ContainsHandle(OrNull<UHandle>) const override { return false; }
};

// Holds no answers of its own: each lookup by type goes to the members in order, and a resource
// that is found belongs to the member that returned it.
class JQResChain : public ResChain {
public:
    JQResChain(std::vector<ResChain*> members, bool ownsFiles) : m_members(std::move(members)), m_ownsFiles(ownsFiles) {}
    // Covers a chain that is deleted without being closed. After an explicit RCloseFile the list
    // is empty, so the files aren't closed a second time.
    ~JQResChain() override { (void)RCloseFile(); }

    MgErr RCloseFile() override
    {
        // The exchange empties m_members before the first member is closed, and the loop runs over
        // the old list. Lookups after closing find no member and return kResourceNotFoundErr.
        // Errors of the members are dropped.
        for (ResChain* member : std::exchange(m_members, {}))
            if (m_ownsFiles)
                (void)member->RCloseFile();
        return kNoErr;
    }
    MgErr RGet(_ResourceType type, int32_t id, Resource** out) override
    {
        return !out ? kArgErr : Ask([&](ResChain* member) { return member->RGet(type, id, out); });
    }
    MgErr RExists(_ResourceType type, int32_t id, int32_t* out) override
    {
        return Ask([&](ResChain* member) { return member->RExists(type, id, out); });
    }
    MgErr RGetNamed(_ResourceType type, ConstPStr name, Resource** out) override
    {
        return Ask([&](ResChain* member) { return member->RGetNamed(type, name, out); });
    }
    MgErr RIsLoaded(_ResourceType type, int32_t id, bool* out) override
    {
        if (!out)
            return kArgErr;
        *out = false;
        return Ask([&](ResChain* member) { return member->RIsLoaded(type, id, out); });
    }
    MgErr RGetIndStringPtr(ConstPStr* out, int32_t id, int32_t number, _ResourceType type) override
    {
        return !out ? kArgErr : Ask([&](ResChain* member) { return member->RGetIndStringPtr(out, id, number, type); });
    }
    // The members aren't asked, so even a handle that belongs to one of them isn't found through
    // the chain.
    MgErr GetResourceForHandle(UHandle, Resource**) override { return kResourceNotFoundErr; }

private:
    // Asks each file, and returns the first answer other than "not here".
    template <class Question> MgErr Ask(Question question)
    {
        // Success ends the search, but so does any other error. If three members would answer
        // kResourceNotFoundErr, kIOErr and kNoErr, the result is kIOErr and the third is never
        // asked.
        for (ResChain* member : m_members)
            if (MgErr err = question(member); err != kResourceNotFoundErr)
                return err;
        return kResourceNotFoundErr;
    }

    // The order is that of the search: an earlier member hides a resource with the same type and
    // id in a later one. The pointers must stay valid until RCloseFile empties the list.
    std::vector<ResChain*> m_members;
    bool m_ownsFiles;
};

// Opens the store as a resource file. If it isn't one, a given file or handle remains the caller's.
MgErr OpenStore(std::unique_ptr<ResFileStore> store, bool given, ResFile** out, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
{
    // Taken before the move: the store object stays in place when its unique_ptr changes hands, so
    // Abandon can still be called on it once file owns it.
    ResFileStore& opened = *store;
    std::unique_ptr<JQResFile> file;
    const MgErr err = CodeOf([&] {
        file = std::make_unique<JQResFile>(std::move(store));
        return file->Open();
    });
    if (err) {
        // This must happen before the return, which destroys file and its store; the store has to
        // let go of the caller's file or handle first.
        if (given)
            opened.Abandon();
        return err;
    }
    if (type)
        *type = file->Header().type;
    if (creator)
        *creator = file->Header().creator;
    *out = file.release();
    return kNoErr;
}

MgErr OpenPath(const PathRef& path, FileOpenMode mode, std::unique_ptr<ResFileStore>* store)
{
    const uint8_t* data = nullptr;
    File file{};
    uint32_t note = 0, size = 0;
    // Only a read-only open may use these bytes, because they remain the property of the component
    // that supplies them. If the procedure returns false, the file is opened as usual.
    if (mode == kFMReadOnly && g_isFileAlreadyInCachePtr && !path.IsSpecialFile() && g_isFileAlreadyInCachePtr(path, &file, &note, &data, &size)) {
        *store = ImageStore(data, size);
        return kNoErr;
    }
    const MgErr err = OpenFileStore(&path, mode, store);
    return err == kArgErr && FIsAbsPath(&path) ? kNotFoundErr : err;
}

}  // namespace

// The object is made at the first call and lives until the program ends. Callers share it and must
// not delete it.
ResFile* GetNULLResFile()
{
    static NULLResFile none;
    return &none;
}

Resource* GetNULLResource()
{
    static NULLResource none;
    return &none;
}

// The list of members is copied, so the caller may change or discard its vector afterwards.
MgErr NewJQResChain(ResChain** out, const std::vector<ResChain*>& members, bool ownsFiles)
try {
    if (!out)
        return kArgErr;
    *out = nullptr;
    *out = new JQResChain(members, ownsFiles);
    return kNoErr;
} catch (const std::exception&) {
    return kMemErr;
}

MgErr ResFileFactory::ROpenFile(DiskPath path, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
try {
    // The output is set to null only after these checks: a refused call leaves it as it was, and a
    // later error leaves it null.
    if (!path || !file || mode < kFMReadWrite || mode > kFMReadOnly)
        return kArgErr;
    *file = nullptr;
    std::unique_ptr<ResFileStore> store;
    if (MgErr err = OpenPath(*path, mode, &store))
        return err;
    // The argument given is false because the store was opened here, so after an error there is
    // nothing to hand back to the caller.
    return OpenStore(std::move(store), false, file, type, creator);
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}

MgErr ResFileFactory::ROpenFileOrApp(ConstPath pathOrOwn, ResOpenMode mode, ResFile** file)
{
    if (!pathOrOwn || !file)
        return kArgErr;
    if (pathOrOwn->Depth() > 0)
        return ROpenFile(pathOrOwn, mode, file, nullptr, nullptr);
    Path application = nullptr;
    MgErr err = FGetAppPath(&application);
    if (!err)
        err = ROpenFile(application, mode, file, nullptr, nullptr);
    FDestroyPath(&application);
    return err;
}

MgErr ResFileFactory::ROpenFMFile(File open, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
try {
    if (!open || !file || mode < kFMReadWrite || mode > kFMReadOnly)
        return kArgErr;
    *file = nullptr;
    return OpenStore(FileStore(open, mode == kFMReadOnly), true, file, type, creator);
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}

MgErr ResFileFactory::ROpenMemFile(UHandle data, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
try {
    if (!data || !file || mode < kFMReadWrite || mode > kFMReadOnly)
        return kArgErr;
    *file = nullptr;
    return OpenStore(HandleStore(data, mode == kFMReadOnly), true, file, type, creator);
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}

MgErr ResFileFactory::RCreateMemFile(ResFile** file, QuadChar creator, QuadChar type)
try {
    if (!file)
        return kArgErr;
    auto made = std::make_unique<JQResFile>(HandleStore(nullptr, false));
    // Both codes have the same type, so the compiler can't notice a swap: NewRsrcHeader takes type
    // before creator, the reverse of this function's parameters.
    made->CreateInMemory(NewRsrcHeader(type, creator));
    *file = made.release();
    return kNoErr;
} catch (const std::bad_alloc&) {
    return kMemErr;
}

MgErr ResFileFactory::RCreateFile(DiskPath path, Bool32 replace, QuadChar creator, QuadChar type, int32_t permissions)
{
    File file = nullptr;
    auto create = replace ? FCreateAlways : FCreate;
    if (MgErr err = create(&file, path, permissions, kFMReadWrite, kFMDenyNone, nullptr))
        return err;
    // The new file is this header alone, 32 bytes with a map size of 0, which ResFileMap::Read
    // accepts as a file without resources.
    RsrcHeader header = NewRsrcHeader(type, creator);
    MgErr err = FMWrite(file, sizeof(header), nullptr, &header);
    // The file is closed even if writing failed. The write error is the one returned; an error
    // from closing counts only if the write succeeded.
    MgErr closed = FMClose(file);
    return err ? err : closed;
}

MgErr ResFileFactory::RGetModDate(DiskPath path, uint32_t* date, OrNull<Bool32*> readOnly)
{
    if (!date) {
        DBG_REPORT(kDWarnInternal, "ResFileFactory::RGetModDate, modDate==NULL.");
        return kArgErr;
    }
    return FGetModDate(path, nullptr, date, readOnly);
}
