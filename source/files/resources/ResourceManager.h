// Resource files by refnum, and resources by their handles: what loaders, archives and external code call.
// A refnum that is not open gives kNotResourceFileErr, a handle that is no loaded resource kResourceNotFoundErr.
#pragma once
#include "core/DebugStream.h"
#include "files/resources/ResFile.h"
#include "platform/OutsideApi.h"

extern "C" {

// -- Files. Type, creator and other outputs that say "may be null" may be null.
[[nodiscard]] MgErr RCreateFile(ConstPath path, Bool32 replace, QuadChar creator, QuadChar type, FilePermissions permissions);
[[nodiscard]] MgErr ROpenFile(ConstPath path, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
[[nodiscard]] MgErr ROpenFileOrApp(ConstPath pathOrOwn, ResOpenMode mode, int32_t* refnum);  // an empty path: the application's own
[[nodiscard]] MgErr ROpenFMFile(GivenFile file, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
[[nodiscard]] MgErr ROpenMemFile(UHandle dataGivenAway, ResOpenMode mode, int32_t* refnum, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);
[[nodiscard]] MgErr RChain(const int32_t* refnums, int32_t count, int32_t* refnum);  // searched in this order
[[nodiscard]] MgErr RGetFileTypeAndCreator(ConstPath path, OrNull<QuadChar*> type, OrNull<QuadChar*> creator);  // 0 after an error
MgErr RCloseFile(int32_t refnum);  // writes what has changed; the refnum ends even after an error
OUTSIDE_API MgErr RCloseFileForced(int32_t refnum);
MgErr RDisposeFile(int32_t refnum);
[[nodiscard]] MgErr RUpdateFile(int32_t refnum);

// -- Looking resources up. The handle stays the file's.
[[nodiscard]] MgErr RGet(int32_t refnum, _ResourceType type, int32_t id, UHandle* handle);  // *handle is overwritten; it stays the file's
[[nodiscard]] MgErr RGetNamed(int32_t refnum, _ResourceType type, ConstPStr name, UHandle* handle);  // *handle is overwritten; it stays the file's
[[nodiscard]] MgErr RGetInd(int32_t refnum, _ResourceType type, int32_t number, UHandle* handle);  // *handle is overwritten; it stays the file's
OUTSIDE_API [[nodiscard]] MgErr RGetString(int32_t refnum, int32_t id, UHandle* handle);  // *handle is overwritten; it stays the file's
MgErr RExists(int32_t refnum, _ResourceType type, int32_t id, Bool32* exists);
int32_t RIsLoaded(int32_t refnum, _ResourceType type, int32_t id);
[[nodiscard]] MgErr RGetIndStringPtr(int32_t refnum, ConstPStr* text, int32_t id, int32_t number, _ResourceType type);

// -- Texts and paths. Lists count from 1; texts are emptied after an error.
MgErr RGetIndString(int32_t refnum, PStr text, int32_t id, int32_t number);  // of "STR#"
MgErr RGetStringToPStr(int32_t refnum, int32_t id, PStr text);              // "STR ", cut at 255 characters
[[nodiscard]] MgErr RGetIndLString(int32_t refnum, LStrHandle* text, int32_t id, int32_t number, _ResourceType type);
[[nodiscard]] MgErr RGetPath(int32_t refnum, _ResourceType type, int32_t id, Path* path);

[[nodiscard]] MgErr RCount(int32_t refnum, _ResourceType type, int32_t* count);
[[nodiscard]] MgErr RCountTypes(int32_t refnum, int32_t* count);
[[nodiscard]] MgErr RGetIndType(int32_t refnum, _ResourceType* type, int32_t number);
int32_t RUniqueID(int32_t refnum, _ResourceType type);
MgErr RSetFileAttrs(int32_t refnum, ResAttribute attributes);
MgErr RGetFileAttrs(int32_t refnum, ResAttribute* attributes);
[[nodiscard]] MgErr RGetModDate(OrNull<ConstPath> path, int32_t refnumOrNone, uint32_t* date, OrNull<Bool32*> readOnly);  // a path or a refnum
[[nodiscard]] MgErr RAdd(UHandle handleGivenAway, int32_t refnum, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone);  // takes the handle

// -- By the handle that RGet gave
MgErr RChanged(UHandle resourceHandle);
MgErr RSetAttrs(UHandle resourceHandle, ResAttribute attributes);
MgErr RGetAttrs(UHandle resourceHandle, ResAttribute* attributes);
MgErr RGetInfo(UHandle resourceHandle, OrNull<int32_t*> id, OrNull<_ResourceType*> type, OrNull<PStr> name);
MgErr RSize(UHandle resourceHandle, int32_t* size);
MgErr RRelease(UHandle resourceHandle);         // the handle ends
MgErr RDetach(UHandle resourceHandle);          // the handle is the caller's
MgErr RRemove(UHandle resourceHandle, int32_t refnum);  // the same, and the resource leaves its file

}  // extern "C"

[[nodiscard]] MgErr RGetIndStringToStdString(int32_t refnum, std::string* text, int32_t id, int32_t number);
[[nodiscard]] MgErr RGetStringToStdString(int32_t refnum, std::string* text, int32_t id);
OUTSIDE_API [[nodiscard]] MgErr RGetIndLStringToStdString(int32_t refnum, std::string* text, int32_t id, int32_t number, _ResourceType type);

inline void DebugStreamFileType(DebugStream& stream, const QuadChar* type) { stream << DbgFmtQuadChar(*type); }

int32_t RMapResFile(ResFile* fileGivenAway);  // publishes it under a refnum, which owns it from now on; 0: no memory
ResChain* RGetResChain(int32_t refnum);  // never null
ResFile* RGetResFile(int32_t refnum);

// Up to six files that the engine keeps open; entry 0 is the application's.
extern int32_t gRsrcFiles[6];
[[nodiscard]] MgErr ROpenResFileIntoList(ConstPath path, int32_t index);  // index: of gRsrcFiles
// Closes a file whose changes cannot be written, too: they are given up then.
MgErr RCloseFileRetry(int32_t refnum);

BasicService* ResourceManagerService();
