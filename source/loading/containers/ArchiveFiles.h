// Archives by path. A file inside of one has the archive's path and its own name. The archive opened last can stay open
// while many of its files are read. Archives are only read here. Main thread.
//
// Codes: kNotFoundErr: no such file, or a folder; kArgErr: no archive; kNewerArchiveErr; kNotSupportedErr: any mode but
// reading; kMemErr; kCorruptErr. Outputs that say so may be null.
#pragma once
#include "files/manager/FileManager.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/Container.h"
#include "platform/OutsideApi.h"

[[nodiscard]] MgErr OpenArchive(const PathRef& path, int32_t* refnum, ReadOnlyMode mode);  // counts: each needs its CloseArchive
MgErr CloseArchive(int32_t refnum, bool force = false);  // force: also when archives stay open for now
// One call of either kind each; archives stay open between the first and the last.
void StartArcCaching();
void StopArcCaching();
bool IsArcCaching();
OUTSIDE_API int32_t RTSetArchiveCache(bool on);  // until the calling program's end. 0: it was not called by a program
void CloseArchiveFiles();  // when the engine stops

uint32_t ArcEntryModDate(const ADEntry* entry, int32_t refnum);  // of the entry, else of the archive; 0: unknown
uint32_t ArcEntryCreateDate(const ADEntry* entry, int32_t refnum);

[[nodiscard]] MgErr FileInArchive(const PathRef& archive, ConstPStr name, OrNull<QuadChar*> type);
[[nodiscard]] MgErr ArchiveDirListPat(const PathRef& archive, CPStrHandle names, OrNull<ListedTypesHandle> details, ListingOrder order,
                                      ListOptions options, OrNull<ConstPStr> pattern);

// To the destination, or, when that is null or not a path, into memory or a temporary file. refnum receives the
// open resource file that it is; it may be null only with a destination.
// refnum: Gets the refnum of what was extracted, which is open then. Null only with a destination.
[[nodiscard]] MgErr ArchiveExtractResource(int32_t archiveRef, int32_t id, OrNull<ConstPath> destination, OrNull<int32_t*> refnum);
[[nodiscard]] MgErr ArchiveExtractResource(int32_t archiveRef, ConstPStr name, OrNull<ConstPath> destination, OrNull<int32_t*> refnum);
[[nodiscard]] MgErr ArchiveExtractFile(const PathRef& file, OrNull<ConstPath> destination, OrNull<int32_t*> refnum, OrNull<QuadChar*> type);

constexpr int32_t kMaxSizeInMemory = 0x400000;
