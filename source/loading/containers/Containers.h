// Finds out where a file lies: on the disk or in a container. Main thread. Other threads may look for members of packed
// libraries if they pass no context.
#pragma once
#include "loading/containers/Container.h"
#include <memory>

class JQContext;
class LinkIdentity;

// Where a file was found. The container remains open as long as this exists.
struct FilePlace {
    std::shared_ptr<Container> container{};  // null if the file lies on the disk, or wasn't found
    PathRef path{};                          // relative to the container; the whole path on the disk
    FileExistence exists = kNothingThere;
    CFInfoRec info{};                        // only for files in a container
    MgErr error = kNoErr;                    // kNotFoundErr, or what is wrong with the container
    // A resource file on the disk that is open already; Open hands it out. Null if it isn't open.
    std::shared_ptr<int32_t> opened{};

    // These return kNotFoundErr, or the error from opening or reading the file.
    [[nodiscard]] MgErr Read(UHandle* newContents) const;  // the caller owns the new handle
    [[nodiscard]] MgErr Open(int32_t* refnum) const;       // as a resource file
};

// Looks on the disk first, then in containers. The context knows the application's own file and the loaded packed
// libraries.
FilePlace FindPlace(const PathRef& path, OrNull<JQContext*> context);
// Finds members of packed libraries also by their names. The identity remembers what kind of place was found.
FilePlace FindPlace(const LinkIdentity& identity);
// Like FindPlace, for callers that will open the place as a resource file. A file on the disk is opened at once, so the
// disk is only asked once.
FilePlace FindPlaceToOpen(const LinkIdentity& identity);

// Returns the kind of container that the path leads into, whether the container has that file or not; 0 if none.
QuadChar FindContainerKind(const PathRef& path);

// Returns kArgErr if the file lies on the disk, and kNotFoundErr if there is no such file.
[[nodiscard]] MgErr FileInContainer(const PathRef& path, OrNull<QuadChar*> type);

// A load reads many files from few containers, so the last few containers are kept open. ReleaseContainers closes them.
class PackedContainer;
std::shared_ptr<PackedContainer> OpenPackedLibrary(const PathRef& file);  // throws the error from opening it
void ReleaseContainers();
