// Files inside zip containers: by a path that runs through the zip file as if it were a folder, or by the zip's open
// resource file and the path inside. A file may also lie in an archive that lies in the zip. Main thread.
//
// Codes: kArgErr: a bad path; kNotFoundErr: no such file; kNotSupportedErr: any mode but reading; and those of Zip.h.
#pragma once
#include "files/manager/FileManager.h"
#include "loading/containers/ContainerListing.h"
#include "loading/containers/Zip.h"

// What is taken out of a container: an open resource file, or plain bytes, which the receiver closes or disposes of.
struct ContainedData {
    int32_t refnum = 0;
    UHandle contents = nullptr;
};

bool ZipPathInZip(const PathRef& path);  // it runs through a zip file that is there
// At the first name of a zip. Without one the inside is empty and absolute.
void DivideZipPath(const PathRef& path, PathRef* zip, PathRef* inside);

[[nodiscard]] MgErr FileInOpenZip(const Zip& zip, const PathRef& inside);
[[nodiscard]] MgErr FileInZipResource(int32_t refnum, const PathRef& inside);
[[nodiscard]] MgErr FileInZip(const PathRef& path);

// The order is a ListingOrder; details may be null.
[[nodiscard]] MgErr ZipDirList(const Zip& zip, CPStrHandle names, ContainedFileType** records, ListedType** details, int32_t order);

// Type and dates.
[[nodiscard]] MgErr ZipGetInfoInOpenZip(Zip& zip, const PathRef& inside, CFInfoRec* info);

bool IsDestination(ConstPath path);  // neither null nor without a path
// Each without a destination reads into memory, else writes that file, too. Projects, and
// everything if asBytes, come as plain bytes, which a destination keeps to itself.
[[nodiscard]] MgErr ExtractFromOpenZip(Zip& zip, const PathRef& inside, ConstPath destination, bool asBytes, ContainedData* out);
[[nodiscard]] MgErr ExtractFromZipResource(int32_t refnum, const PathRef& inside, ConstPath destination, bool asBytes, ContainedData* out);
[[nodiscard]] MgErr OpenFileInZip(const PathRef& path, ConstPath destination, bool asBytes, ContainedData* out);

// An archive, or a zip inside of the open one, as a resource file. Without an open zip the path is a whole one.
[[nodiscard]] MgErr ZipOpenResFile(Zip* zip, int32_t* refnum, const PathRef& path, int32_t mode);
