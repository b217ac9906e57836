// Resource files by refnum, and resources by handle, for loaders, archives and external code.
// Functions return kNotResourceFileErr if the refnum isn't open, and kResourceNotFoundErr if the handle is no
// loaded resource.
#pragma once
#include "core/DebugStream.h"
#include "files/resources/ResFile.h"
#include "platform/OutsideApi.h"

extern "C" {

// -- Files
[[nodiscard]] MgErr RCreateFile(ConstPath path, Bool32 replace, QuadChar creator, QuadChar type, int32_t permissions);
[[nodiscard]] MgErr ROpenFile(ConstPath path, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
// An empty path opens the application's own file.
[[nodiscard]] MgErr ROpenFileOrApp(ConstPath pathOrOwn, ResOpenMode mode, int32_t* refnum);
[[nodiscard]] MgErr ROpenFMFile(File file, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
[[nodiscard]] MgErr ROpenMemFile(UHandle dataGivenAway, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
// Joins open files; resources are searched in the order of refnums.
[[nodiscard]] MgErr RChain(const int32_t* refnums, int32_t count, int32_t* refnum);
// Both outputs are 0 after an error.
[[nodiscard]] MgErr RGetFileTypeAndCreator(ConstPath path, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
MgErr RCloseFile(int32_t refnum);  // writes changes, then closes. The refnum is invalid afterwards, even after an error
OUTSIDE_API MgErr RCloseFileForced(int32_t refnum);
MgErr RDisposeFile(int32_t refnum);
[[nodiscard]] MgErr RUpdateFile(int32_t refnum);

// -- Finding resources. Each function overwrites *handle; the resource still belongs to the file.
[[nodiscard]] MgErr RGet(int32_t refnum, _ResourceType type, int32_t id, UHandle* handle);
[[nodiscard]] MgErr RGetNamed(int32_t refnum, _ResourceType type, ConstPStr name, UHandle* handle);
[[nodiscard]] MgErr RGetInd(int32_t refnum, _ResourceType type, int32_t number, UHandle* handle);
OUTSIDE_API [[nodiscard]] MgErr RGetString(int32_t refnum, int32_t id, UHandle* handle);
MgErr RExists(int32_t refnum, _ResourceType type, int32_t id, Bool32* exists);
int32_t RIsLoaded(int32_t refnum, _ResourceType type, int32_t id);
[[nodiscard]] MgErr RGetIndStringPtr(int32_t refnum, ConstPStr* text, int32_t id, int32_t number, _ResourceType type);

// -- Texts and paths. Entries of a list are numbered from 1. After an error the text is empty.
MgErr RGetIndString(int32_t refnum, PStr text, int32_t id, int32_t number);  // reads a "STR#" resource
MgErr RGetStringToPStr(int32_t refnum, int32_t id, PStr text);              // reads a "STR " resource, at most 255 characters
[[nodiscard]] MgErr RGetIndLString(int32_t refnum, LStrHandle* text, int32_t id, int32_t number, _ResourceType type);
[[nodiscard]] MgErr RGetPath(int32_t refnum, _ResourceType type, int32_t id, Path* path);

[[nodiscard]] MgErr RCount(int32_t refnum, _ResourceType type, int32_t* count);
[[nodiscard]] MgErr RCountTypes(int32_t refnum, int32_t* count);
[[nodiscard]] MgErr RGetIndType(int32_t refnum, _ResourceType* type, int32_t number);
int32_t RUniqueID(int32_t refnum, _ResourceType type);
MgErr RSetFileAttrs(int32_t refnum, ResAttribute attributes);
MgErr RGetFileAttrs(int32_t refnum, ResAttribute* attributes);
// Takes either a path or a refnum.
[[nodiscard]] MgErr RGetModDate(OrNull<ConstPath> path, int32_t refnumOrNone, uint32_t* date, OrNull<Bool32*> readOnly);
// Takes over the handle.
[[nodiscard]] MgErr RAdd(UHandle handleGivenAway, int32_t refnum, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone);

// -- Resources by the handle that RGet returned
MgErr RChanged(UHandle resourceHandle);
MgErr RSetAttrs(UHandle resourceHandle, ResAttribute attributes);
MgErr RGetAttrs(UHandle resourceHandle, ResAttribute* attributes);
MgErr RGetInfo(UHandle resourceHandle, OrNull<int32_t*> id, OrNull<_ResourceType*> type, OrNull<PStr> name);
MgErr RSize(UHandle resourceHandle, int32_t* size);
MgErr RRelease(UHandle resourceHandle);         // invalidates the handle
MgErr RDetach(UHandle resourceHandle);          // gives the handle to the caller
MgErr RRemove(UHandle resourceHandle, int32_t refnum);  // gives the handle to the caller, and deletes the resource from its file

}  // extern "C"

[[nodiscard]] MgErr RGetIndStringToStdString(int32_t refnum, std::string* text, int32_t id, int32_t number);
[[nodiscard]] MgErr RGetStringToStdString(int32_t refnum, std::string* text, int32_t id);
CPP_API [[nodiscard]] MgErr RGetIndLStringToStdString(int32_t refnum, std::string* text, int32_t id, int32_t number, _ResourceType type);

inline void DebugStreamFileType(DebugStream& stream, const QuadChar* type) { stream << DbgFmtQuadChar(*type); }

// Makes a refnum for the file and returns it. The refnum owns the file. Returns 0 if memory runs out.
int32_t RMapResFile(ResFile* fileGivenAway);
ResChain* RGetResChain(int32_t refnum);  // never null
ResFile* RGetResFile(int32_t refnum);

// Up to six files that the engine keeps open. Entry 0 is the application's.
extern int32_t gRsrcFiles[6];
[[nodiscard]] MgErr ROpenResFileIntoList(ConstPath path, int32_t index);  // index: place in gRsrcFiles
// Closes a file even if its changes can't be written; the changes are then lost.
MgErr RCloseFileRetry(int32_t refnum);

BasicService* ResourceManagerService();
