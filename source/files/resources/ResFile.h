// Resource files: files that contain blocks of data, each with a type, a number and perhaps a name. Program units,
// libraries and the engine's own texts are stored in them. All resource files share one lock, so any thread may
// call these functions.
//
// Errors: kArgErr for a bad argument; kMemErr; kIOErr for a damaged map; kPermissionErr if read-only;
// kNotResourceFileErr if it is no resource file, or closed; kDuplicateResourceErr; kResourceNotFoundErr;
// kNewerFileErr.
#pragma once
#include "core/Flags.h"
#include "files/manager/FileManager.h"
#include <vector>

using ResOpenMode = FileOpenMode;  // kFMReadOnly or kFMReadWrite; functions refuse other modes

using _ResourceType = QuadChar;

enum ResAttribute : int32_t {
    kResNoAttributes = 0,
    kResChanged = 0x02,      // for a resource: the next update writes it
    kResProtected = 0x08,    // can't be removed
    kResFileChanged = 0x20,  // for a file: there are changes to write
    kResFileReadOnly = 0x80,
};
FLAGS(ResAttribute)

// A loaded resource. It belongs to its file, which returns the same object until the resource is released.
class Resource {
public:
    virtual ~Resource() = default;
    virtual MgErr RRelease() = 0;      // unloads and deletes it; returns kArgErr if it has been changed
    virtual MgErr RChanged() = 0;      // call after changing its data in place
    virtual MgErr DetachResource() = 0;  // gives data and object to the caller; fails for a changed resource
    virtual MgErr RSetAttrs(ResAttribute attributes) = 0;
    virtual MgErr RSize(int32_t* size) const = 0;
    virtual MgErr RGetInfo(OrNull<int32_t*> id, OrNull<_ResourceType*> type, OrNull<PStr> name) const = 0;
    virtual MgErr RGetAttrs(ResAttribute* attributes) const = 0;
    virtual UHandle GetSharedDSHandle() const = 0;  // null if nothing is loaded, or if memory runs out
    // Gives the handle to the caller. A changed resource keeps a copy for the next update.
    virtual MgErr DetachHandle() = 0;
    virtual int32_t GetSize() const = 0;
    virtual const uint8_t* GetData() const = 0;
    virtual bool ContainsHandle(OrNull<UHandle> handle) const = 0;
};

// A file, or a chain of files, in which resources can be found.
class ResChain {
public:
    virtual ~ResChain() = default;
    virtual MgErr RCloseFile() = 0;
    virtual MgErr RGet(_ResourceType type, int32_t id, Resource** out) = 0;
    virtual MgErr RExists(_ResourceType type, int32_t id, int32_t* out) = 0;
    virtual MgErr RGetNamed(_ResourceType type, ConstPStr name, Resource** out) = 0;
    virtual MgErr RIsLoaded(_ResourceType type, int32_t id, bool* out) = 0;
    // *out points into the resource's data.
    virtual MgErr RGetIndStringPtr(ConstPStr* out, int32_t id, int32_t number, _ResourceType type) = 0;
    virtual MgErr GetResourceForHandle(UHandle handle, Resource** out) = 0;
};

class ResFile : public ResChain {
public:
    virtual MgErr RUpdateFile() = 0;  // if it is interrupted, the file is either the old or the new one
    // nameOrNone may be null. If RAdd succeeds, it takes over the handle; the other functions copy their data.
    virtual MgErr RAddPtr(const void* data, int32_t size, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone) = 0;
    virtual MgErr RAdd(UHandle handle, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone) = 0;
    virtual MgErr RReplacePtr(const void* data, int32_t size, _ResourceType type, int32_t id) = 0;
    virtual MgErr RReplaceDSHandle(UHandle handle, _ResourceType type, int32_t id) = 0;
    virtual MgErr RRemove(Resource* resource) = 0;
    virtual MgErr RCount(_ResourceType type, int32_t* out) = 0;
    virtual MgErr RCountTypes(int32_t* out) = 0;
    virtual MgErr RGetInd(_ResourceType type, int32_t number, Resource** out) = 0;  // number: from 1, in the order of ids
    virtual MgErr RGetIndType(_ResourceType* out, int32_t number) = 0;             // number: from 1
    virtual int32_t RUniqueID(_ResourceType type) = 0;                             // returns 0 if no id is free
    virtual MgErr RGetModDate(const PathRef& unused, uint32_t* date, OrNull<Bool32*> readOnly) = 0;
    virtual MgErr RGetFileAttrs(ResAttribute* out) = 0;
    virtual MgErr RSetFileAttrs(ResAttribute attributes) = 0;
    virtual MgErr RPreAllocFile(int32_t size) = 0;
    // Only for files in memory: gives the handle that contains the file to the caller.
    virtual MgErr RGetUHandleOwnership(UHandle* newHandle) = 0;
    virtual MgErr RGetMemFileHandle(UHandle* newHandle) = 0;  // copies the whole file to a new handle for the caller
};

// Objects that stand for a missing file or resource; their functions return errors.
ResFile* GetNULLResFile();
Resource* GetNULLResource();

// Makes a chain that asks each member until one has the resource. The members belong to the caller unless
// ownsFiles is set.
[[nodiscard]] MgErr NewJQResChain(ResChain** out, const std::vector<ResChain*>& members, bool ownsFiles);

// Open and make resource files. *file belongs to the caller: close it, then delete it. Mode 0 reads and writes,
// mode 1 only reads.
namespace ResFileFactory {
[[nodiscard]] MgErr ROpenFile(DiskPath path, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
// An empty path opens the application's own file.
[[nodiscard]] MgErr ROpenFileOrApp(ConstPath pathOrOwn, ResOpenMode mode, ResFile** file);
// Takes over the open file, and closes it with the resource file. After an error it still belongs to the caller.
[[nodiscard]] MgErr ROpenFMFile(File open, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
// Takes over the handle.
[[nodiscard]] MgErr ROpenMemFile(UHandle data, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
[[nodiscard]] MgErr RCreateMemFile(ResFile** file, QuadChar creator, QuadChar type);
[[nodiscard]] MgErr RCreateFile(DiskPath path, Bool32 replace, QuadChar creator, QuadChar type, int32_t permissions);
[[nodiscard]] MgErr RGetModDate(DiskPath path, uint32_t* date, OrNull<Bool32*> readOnly);
}

// Lets another component that already holds a file's bytes provide them. `data` and `size` receive the bytes,
// which remain the component's. It may store what it likes in `file` and `note`, which aren't read.
using FileCacheProc = bool (*)(const PathRef& path, File* file, uint32_t* note, const uint8_t** data, uint32_t* size);
extern FileCacheProc g_isFileAlreadyInCachePtr;

// The lock of all resource files; exists between the resource manager's start and stop.
extern ThMutex gRsrcRights;
