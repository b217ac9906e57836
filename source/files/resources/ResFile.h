// Resource files: containers of typed, numbered and perhaps named byte blocks. Program units, libraries and the
// engine's own texts lie in them. All files share one lock, so any thread may call anything here.
//
// Codes: kArgErr bad argument; kMemErr; kIOErr damaged map; kPermissionErr read-only; kNotResourceFileErr no
// resource file, or closed; kDuplicateResourceErr; kResourceNotFoundErr; kNewerFileErr.
#pragma once
#include "core/Flags.h"
#include "files/manager/FileManager.h"
#include <vector>

// Closed with the resource file that is made of it. After an error it stays the caller's.
using GivenFile = File;

// Belongs to the file from then on.
using GivenHandle = UHandle;

using ResOpenMode = FileOpenMode;  // kFMReadOnly or kFMReadWrite; others are refused

using _ResourceType = QuadChar;

enum ResAttribute : int32_t {
    kResNoAttributes = 0,
    kResChanged = 0x02,      // of a resource: written with the next update
    kResProtected = 0x08,    // cannot be removed
    kResFileChanged = 0x20,  // of a file: there is something to update
    kResFileReadOnly = 0x80,
};
FLAGS(ResAttribute)

// One loaded resource. It belongs to its file, which returns the same object until it is released.
class Resource {
public:
    virtual ~Resource() = default;
    virtual MgErr RRelease() = 0;      // unloads and destroys it, unless it was changed (kArgErr)
    virtual MgErr RChanged() = 0;      // to be called after its data was changed in place
    virtual MgErr DetachResource() = 0;  // the caller owns data and object from now on; refused for a changed one
    virtual MgErr RSetAttrs(ResAttribute attributes) = 0;
    virtual MgErr RSize(int32_t* size) const = 0;
    virtual MgErr RGetInfo(OrNull<int32_t*> id, OrNull<_ResourceType*> type, OrNull<PStr> name) const = 0;
    virtual MgErr RGetAttrs(ResAttribute* attributes) const = 0;
    virtual UHandle GetSharedDSHandle() const = 0;  // null: no memory, or nothing loaded
    // The caller owns the handle from now on; a changed resource keeps a copy for the next update.
    virtual MgErr DetachHandle() = 0;
    virtual int32_t GetSize() const = 0;
    virtual const uint8_t* GetData() const = 0;
    virtual bool ContainsHandle(OrNull<UHandle> handle) const = 0;
};

// Anything in which resources can be looked up.
class ResChain {
public:
    virtual ~ResChain() = default;
    virtual MgErr RCloseFile() = 0;
    virtual MgErr RGet(_ResourceType type, int32_t id, Resource** out) = 0;
    virtual MgErr RExists(_ResourceType type, int32_t id, int32_t* out) = 0;
    virtual MgErr RGetNamed(_ResourceType type, ConstPStr name, Resource** out) = 0;
    virtual MgErr RIsLoaded(_ResourceType type, int32_t id, bool* out) = 0;
    // Points into the resource's data.
    virtual MgErr RGetIndStringPtr(ConstPStr* out, int32_t id, int32_t number, _ResourceType type) = 0;
    virtual MgErr GetResourceForHandle(UHandle handle, Resource** out) = 0;
};

class ResFile : public ResChain {
public:
    virtual MgErr RUpdateFile() = 0;  // an interrupted one leaves the old or the new file
    // A null name is none. RAdd takes the handle over when it succeeds; the others copy.
    virtual MgErr RAddPtr(const void* data, int32_t size, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone) = 0;
    virtual MgErr RAdd(GivenHandle handle, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone) = 0;
    virtual MgErr RReplacePtr(const void* data, int32_t size, _ResourceType type, int32_t id) = 0;
    virtual MgErr RReplaceDSHandle(UHandle handle, _ResourceType type, int32_t id) = 0;
    virtual MgErr RRemove(Resource* resource) = 0;
    virtual MgErr RCount(_ResourceType type, int32_t* out) = 0;
    virtual MgErr RCountTypes(int32_t* out) = 0;
    virtual MgErr RGetInd(_ResourceType type, int32_t number, Resource** out) = 0;  // from 1, in the order of ids
    virtual MgErr RGetIndType(_ResourceType* out, int32_t number) = 0;             // from 1
    virtual int32_t RUniqueID(_ResourceType type) = 0;                             // 0: none is left
    virtual MgErr RGetModDate(const PathRef& unused, uint32_t* date, OrNull<Bool32*> readOnly) = 0;
    virtual MgErr RGetFileAttrs(ResAttribute* out) = 0;
    virtual MgErr RSetFileAttrs(ResAttribute attributes) = 0;
    virtual MgErr RPreAllocFile(int32_t size) = 0;
    virtual MgErr RGetUHandleOwnership(UHandle* newHandle) = 0;  // memory files: the handle that holds the file
    virtual MgErr RGetMemFileHandle(UHandle* newHandle) = 0;  // the whole file in a handle of the caller's
};

// Answer for files and resources that are not there.
ResFile* GetNULLResFile();
Resource* GetNULLResource();

// Looks into each member until one has an answer. Members stay the caller's unless it owns them.
[[nodiscard]] MgErr NewJQResChain(ResChain** out, const std::vector<ResChain*>& members, bool ownsFiles);

// *file is the caller's: close it, then delete it. Type and creator may be null. Mode 0 reads and writes, 1 reads.
namespace ResFileFactory {
[[nodiscard]] MgErr ROpenFile(DiskPath path, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
[[nodiscard]] MgErr ROpenFileOrApp(ConstPath pathOrOwn, ResOpenMode mode, ResFile** file);  // an empty path: the application's own file
[[nodiscard]] MgErr ROpenFMFile(GivenFile open, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);  // closes it later
[[nodiscard]] MgErr ROpenMemFile(GivenHandle data, ResOpenMode mode, ResFile** file, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);  // takes it over
[[nodiscard]] MgErr RCreateMemFile(ResFile** file, QuadChar creator, QuadChar type);
[[nodiscard]] MgErr RCreateFile(DiskPath path, Bool32 replace, QuadChar creator, QuadChar type, FilePermissions permissions);
[[nodiscard]] MgErr RGetModDate(DiskPath path, uint32_t* date, OrNull<Bool32*> readOnly);
}

// Another component may hold a file's bytes already: it gives them, and how many, and keeps them. It has two more words to note what it
// likes, a file and a number, which nobody reads.
using FileCacheProc = bool (*)(const PathRef& path, File* file, uint32_t* note, const uint8_t** data, uint32_t* size);
extern FileCacheProc g_isFileAlreadyInCachePtr;

// The one lock, between the resource manager's start and stop.
extern ThMutex gRsrcRights;
