// Reads archives by path. The path of a file in an archive is the archive's path followed by the file's name. The
// archive opened last can be kept open while many of its files are read. Main thread.
//
// The functions return kNotFoundErr if there is no such file or it is a folder, kArgErr if it isn't in an archive,
// kNewerArchiveErr, kNotSupportedErr for any mode except reading, kMemErr and kCorruptErr.
#pragma once
#include "files/manager/FileManager.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/Container.h"
#include "platform/OutsideApi.h"

[[nodiscard]] MgErr OpenArchive(const PathRef& path, int32_t* refnum, ReadOnlyMode mode);  // call CloseArchive once for each success
MgErr CloseArchive(int32_t refnum, bool force = false);  // force: even while archives are kept open
// Call these in pairs. Archives are kept open from the first start to the last stop.
void StartArcCaching();
void StopArcCaching();
bool IsArcCaching();
// Keeps archives open until the calling program ends. Returns 0 if no program is calling.
CPP_API int32_t RTSetArchiveCache(bool on);
void CloseArchiveFiles();  // call when the engine stops

uint32_t ArcEntryModDate(const ADEntry* entry, int32_t refnum);  // date of the entry, or else of the archive; 0: unknown
uint32_t ArcEntryCreateDate(const ADEntry* entry, int32_t refnum);

[[nodiscard]] MgErr FileInArchive(const PathRef& archive, ConstPStr name, OrNull<QuadChar*> type);
[[nodiscard]] MgErr ArchiveDirListPat(const PathRef& archive, CPStrHandle names, OrNull<ListedTypesHandle> details, ListingOrder order,
                                      int32_t options, OrNull<ConstPStr> pattern);

// Extract a file to the destination or, if that is null or not a path, into memory or a temporary file. *refnum
// receives the extracted resource file, which is open. `refnum` may only be null if there is a destination.
[[nodiscard]] MgErr ArchiveExtractResource(int32_t archiveRef, int32_t id, OrNull<ConstPath> destination, OrNull<int32_t*> refnum);
[[nodiscard]] MgErr ArchiveExtractResource(int32_t archiveRef, ConstPStr name, OrNull<ConstPath> destination, OrNull<int32_t*> refnum);
[[nodiscard]] MgErr ArchiveExtractFile(const PathRef& file, OrNull<ConstPath> destination, OrNull<int32_t*> refnum, OrNull<QuadChar*> type);

constexpr int32_t kMaxSizeInMemory = 0x400000;
