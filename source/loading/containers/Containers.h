// Files that lie in container files: archives ('JQAR'), zips ('JQZP') and packed libraries ('LIBP'). A path runs through
// the container as if it were a folder; or an open container's refnum and the path inside say which file. A kind of 0
// means any, and receives the one that had the file. Main thread.
//
// Codes: kArgErr: a bad path, or no container; kNotFoundErr: no container has the file.
#pragma once
#include "loading/containers/ZipFiles.h"

class JQContext;
class LinkIdentity;

constexpr QuadChar kInArchive = MakeQuadChar("JQAR"), kInZip = MakeQuadChar("JQZP"), kInPackedLibrary = MakeQuadChar("LIBP");

// Outputs that are pointers may be null, unless it says otherwise.
int32_t FExistsUseContainer(const PathRef& path, QuadChar* kind, JQContext* context);  // a FileExistence; on the disk first
[[nodiscard]] MgErr FileInContainer(const PathRef& path, QuadChar* type);
bool IdentityIsInContainer(const LinkIdentity& identity);
[[nodiscard]] MgErr ContainerGetInfoForIdentity(const LinkIdentity& identity, CFInfoRec* info, int32_t* readOnly);
[[nodiscard]] MgErr ZipGetInfoForPath(const PathRef& path, CFInfoRec* info, int32_t* readOnly);  // info is no null

// Into memory, or to the destination; see ZipFiles.h.
[[nodiscard]] MgErr ContainerExtractFile(QuadChar kind, const PathRef& path, JQContext* context, ConstPath destination, ContainedData* out);
[[nodiscard]] MgErr ContainerReadFile(QuadChar kind, const PathRef& path, UHandle* contents);  // plain bytes

// Of an open container. The path inside counts only by its last name in an archive.
[[nodiscard]] MgErr CheckFileInContainer(int32_t refnum, const PathRef& inside, ConstPath destination, QuadChar kind, bool asBytes,
                                         ContainedData* out);
[[nodiscard]] MgErr ContainerGetInfoInResFile(int32_t refnum, const PathRef& inside, QuadChar* kind, CFInfoRec* info);  // no nulls
[[nodiscard]] MgErr ZipGetInfoInResFile(int32_t refnum, const PathRef& inside, CFInfoRec* info);
[[nodiscard]] MgErr ContainerRefNumDirList(int32_t refnum, CPStrHandle names, ContainedFileType** records, ListedType** details,
                                           int32_t order, int32_t options);
[[nodiscard]] MgErr FileInContainerRefNum(int32_t refnum, const PathRef& container, const PathRef& file, QuadChar* kind, QuadChar* type);
PathRef ContainerRelativePath(const PathRef& container, const PathRef& file, QuadChar kind);  // not a path: it isn't in there
